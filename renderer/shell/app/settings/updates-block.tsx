import { Download, RefreshCw, RotateCcw } from "lucide-react";
import type { UpdateStatus } from "../../../../src/shared/app/updates.ts";
import { api } from "../../../api.ts";
import { Button, Progress } from "../../kit/index.ts";
import { useUpdateStatus } from "../updates/index.ts";
import { Card, Row, SwitchRow } from "./layout.tsx";

interface UpdatesBlockProps {
  checkAutomatically: boolean;
  onCheckAutomaticallyChange: (checkAutomatically: boolean) => void;
}

export function UpdatesBlock({ checkAutomatically, onCheckAutomaticallyChange }: UpdatesBlockProps) {
  const status = useUpdateStatus();
  return (
    <Card>
      <Row
        label="Updates"
        help={
          <span className="select-text">
            Ostrel {status?.currentVersion}
            {status && ` · ${statusLine(status)}`}
          </span>
        }
        control={status?.supported && <NextStep status={status} />}
      >
        {status?.state === "downloading" && (
          <div className="mt-3">
            <Progress label="Update download" value={(status.percent ?? 0) / 100} />
          </div>
        )}
      </Row>
      <SwitchRow
        label="Automatically check for updates"
        help="Checks shortly after launch and every few hours. Nothing downloads until you choose to."
        checked={checkAutomatically}
        onChange={onCheckAutomaticallyChange}
      />
    </Card>
  );
}

function NextStep({ status: { state, errorDuring } }: { status: UpdateStatus }) {
  const download = () => void api.updates.download();
  if (state === "available") {
    return (
      <Button variant="solid" icon={<Download />} onClick={download}>
        Download
      </Button>
    );
  }
  if (state === "error" && errorDuring === "download") {
    return (
      <Button variant="solid" icon={<Download />} onClick={download}>
        Try again
      </Button>
    );
  }
  if (state === "downloaded") {
    return (
      <Button variant="solid" icon={<RotateCcw />} onClick={() => void api.updates.install()}>
        Restart to update
      </Button>
    );
  }
  return (
    <Button
      icon={<RefreshCw />}
      busy={state === "checking"}
      disabled={state === "checking" || state === "downloading"}
      onClick={() => void api.updates.check()}
    >
      Check now
    </Button>
  );
}

function statusLine(status: UpdateStatus): string {
  const { state, version, percent, error, supported, unsupportedReason } = status;
  if (!supported) return unsupportedReason || "Updates aren't available for this copy.";
  switch (state) {
    case "checking":
      return "Checking for updates…";
    case "not-available":
      return `You're up to date.${checkTime(status)}`;
    case "available":
      return `Version ${version} is available.`;
    case "downloading":
      return `Downloading version ${version}… ${percent ?? 0}%`;
    case "downloaded":
      return `Version ${version} is ready. It installs when you restart Ostrel.`;
    case "error":
      return error || "Something went wrong with the update.";
    case "idle":
      return `Not checked yet.${checkTime(status)}`;
  }
}

const TIME = new Intl.DateTimeFormat(undefined, { dateStyle: "medium", timeStyle: "short" });

const checkTime = ({ lastCheckedAt }: UpdateStatus) =>
  lastCheckedAt ? ` Last checked ${TIME.format(new Date(lastCheckedAt))}.` : "";
