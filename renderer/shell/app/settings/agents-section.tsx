import { CircleCheck, Terminal } from "lucide-react";
import { useEffect, useState } from "react";
import type { AgentAccessStatus, AgentSetupResult } from "../../../../src/shared/app/agents.ts";
import { api, ipcErrorMessage } from "../../../api.ts";
import { Banner, Button, CopyButton, monoClass, toastError } from "../../kit/index.ts";
import { Card, Row, SectionHeading } from "./layout.tsx";

export function AgentsSection() {
  const [status, setStatus] = useState<AgentAccessStatus>();
  const [problem, setProblem] = useState<string>();
  const [running, setRunning] = useState<"setup" | "terminal" | null>(null);
  const [result, setResult] = useState<AgentSetupResult>();

  const read = () => api.agents.status().then(setStatus);
  useEffect(() => {
    read().catch((error: unknown) => setProblem(ipcErrorMessage(error)));
  }, []);

  const run = async (action: "setup" | "terminal", work: () => Promise<void>, fallback: string) => {
    setRunning(action);
    try {
      await work();
      await read();
    } catch (error) {
      toastError(error, fallback);
    } finally {
      setRunning(null);
    }
  };
  const setUp = () =>
    run("setup", async () => setResult(await api.agents.setup()), "Couldn't set up the workspace.");
  const addToTerminal = () =>
    run(
      "terminal",
      async () => void (await api.agents.installTerminal()),
      "Couldn't add ostrel to the terminal.",
    );

  const isSetUp = !!status?.workspace?.enabled;
  return (
    <>
      <SectionHeading title="AI agents">
        Work on your videos with Cursor, Claude Code, Codex or another agent that can edit files. You see
        their changes here live, and keep or undo them in the review bar.
      </SectionHeading>
      {problem ? (
        <Banner>{problem}</Banner>
      ) : (
        <div className="flex flex-col gap-4">
          <div>
            <Card>
              <Row
                label="Set up this workspace"
                help={
                  <>
                    Adds a README, AGENTS.md and Cursor rules that explain the files and the component rules,
                    plus editor settings so Cursor checks your JSON and component types as you type. Your own
                    notes in those files are kept.
                    {isSetUp && (
                      <span className="mt-2 flex items-center gap-1.5 text-success-ink">
                        <CircleCheck size={14} className="shrink-0" />
                        Set up. Open this folder in your agent to start.
                      </span>
                    )}
                    {status && !status.workspace && (
                      <span className="mt-2 block text-ink">Open a workspace first.</span>
                    )}
                  </>
                }
                control={
                  <Button
                    variant={isSetUp ? "outline" : "solid"}
                    busy={running === "setup"}
                    disabled={!status?.workspace || running !== null}
                    onClick={setUp}
                  >
                    {isSetUp ? "Refresh" : "Set up"}
                  </Button>
                }
              />
            </Card>
            {result && <SetupResult result={result} />}
          </div>
          <Card>
            <Row
              label="The ostrel command"
              help="Agents run it to generate narration, images and video clips, check their work, render a frame and export. It's part of Ostrel, so there's nothing to install. Generating always asks you first."
            >
              {status?.cli && (
                <div className="mt-3 flex items-center gap-2.5 rounded-md bg-sunken py-1 pr-1 pl-3">
                  <Terminal size={14} className="shrink-0 text-muted" />
                  <span
                    title={status.cli}
                    className={`${monoClass} min-w-0 flex-1 truncate text-xs select-text`}
                  >
                    {status.cli}
                  </span>
                  <CopyButton text={status.cli} label="Copy path" confirmMs={1500} />
                </div>
              )}
              {status && !status.cli && (
                <p className="mt-2 text-sm">This build of Ostrel doesn't include the command.</p>
              )}
            </Row>
            {status?.cli && (
              <Row
                label="Add to terminal"
                help={<TerminalHelp terminal={status.terminal} />}
                control={
                  <Button
                    busy={running === "terminal"}
                    disabled={status.terminal.installed || running !== null}
                    onClick={addToTerminal}
                  >
                    {status.terminal.installed ? "Added" : "Add"}
                  </Button>
                }
              />
            )}
          </Card>
        </div>
      )}
    </>
  );
}

const SetupResult = ({ result: { written, skipped } }: { result: AgentSetupResult }) => (
  <div role="status" className="px-4 pt-2 text-xs text-muted select-text">
    <p>{written.length > 0 ? `Updated ${written.join(", ")}.` : "Everything was already up to date."}</p>
    {skipped.map(({ path, reason }) => (
      <p key={path} className="text-danger-ink">{`${path}: ${reason}`}</p>
    ))}
  </div>
);

const TerminalHelp = ({ terminal }: { terminal: AgentAccessStatus["terminal"] }) => (
  <span className="select-text">
    {terminal.installed
      ? `Installed at ${terminal.location}.`
      : "Optional. Lets you type ostrel in any terminal. Agents use the full path from the README and don't need this."}
    {terminal.installed && terminal.pathHint && (
      <span className="mt-1 block">
        Add this to your shell profile, then open a new terminal:{" "}
        <code className={`${monoClass} mt-1 block text-xs text-ink`}>{terminal.pathHint}</code>
      </span>
    )}
  </span>
);
