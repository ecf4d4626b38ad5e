import { expect, test } from "vitest";
import type { AgentAccessStatus } from "../../../../src/shared/app/agents.ts";
import { DEFAULT_SETTINGS } from "../../../../src/shared/app/settings.ts";
import type { UpdateStatus } from "../../../../src/shared/app/updates.ts";
import { account, appAnswers, openPage, updates, type Answers } from "../../../testing/index.ts";

async function openSection(section: string, answers: Answers = {}) {
  const page = await openPage({ answers: appAnswers(answers) });
  await page.getByRole("button", { name: "Account & settings" }).click();
  await page.getByRole("button", { name: section, exact: true }).click();
  return page;
}

test("the service's address can be changed and reset", async () => {
  const page = await openSection("Account", { "account:defaultServiceUrl": () => "http://localhost:3000" });
  const url = page.getByLabel("Service URL");
  const save = page.getByRole("button", { name: "Save" });
  await page.getByText("Default for this build. Changing it signs you out.").waitFor();
  await url.fill(" http://localhost:3000 ");
  expect(await save.isDisabled()).toBe(true);
  await url.fill("http://localhost:4000/");
  await url.press("Enter");
  await page.getByText("Service updated").waitFor();
  await page.bridge.push("account:changed", account({ serviceUrl: "http://localhost:4000" }));
  await expect.poll(() => url.inputValue()).toBe("http://localhost:4000");
  await page.getByRole("button", { name: "Reset to http://localhost:3000" }).click();
  await page.getByText("Default for this build.").waitFor();
  expect(page.bridge.requests("app:updateSettings")).toEqual([
    [{ serviceUrl: "http://localhost:4000/" }],
    [{ serviceUrl: undefined }],
  ]);

  page.bridge.answer("app:updateSettings", () => {
    throw new Error("The service URL must start with https:// or http://.");
  });
  await url.fill("ftp://example.com");
  await save.click();
  await page.getByText("The service URL must start with").waitFor();
  expect(await url.inputValue()).toBe("ftp://example.com");

  await page.bridge.push("account:changed", account({ serviceUrlLocked: true }));
  await url.waitFor({ state: "detached" });
});

test("switches keep what the process has stored", async () => {
  const page = await openSection("General");
  const reopen = page.getByRole("switch", { name: "Reopen last workspace on launch" });
  await reopen.click();
  await expect.poll(() => reopen.isChecked()).toBe(true);
  page.bridge.answer("app:updateSettings", () => {
    throw new Error("The disk is full.");
  });
  await reopen.click();
  await page.bridge.settled();
  expect(await reopen.isChecked()).toBe(true);
  const isDark = () => page.evaluate(() => document.documentElement.matches(".dark"));
  await page.getByRole("radio", { name: "Dark" }).click();
  await expect.poll(isDark).toBe(true);
  await page.bridge.push("app:settings", { ...DEFAULT_SETTINGS, theme: "light" });
  await expect.poll(isDark).toBe(false);
});

test("the updater says how it stands and offers the next step", async () => {
  const steps: [status: Partial<UpdateStatus>, text: string, button: string | null][] = [
    [{ supported: false }, "Updates aren't available for this copy.", null],
    [{ state: "available" }, "Version 2.0.0 is available.", "Download"],
    [{ state: "downloading", percent: 40 }, "Downloading version 2.0.0… 40%", "Check now"],
    [
      { state: "downloaded" },
      "Version 2.0.0 is ready. It installs when you restart Ostrel.",
      "Restart to update",
    ],
    [{ state: "error", errorDuring: "download", error: "You're offline." }, "You're offline.", "Try again"],
    [{ state: "error", errorDuring: "check" }, "Something went wrong with the update.", "Check now"],
  ];
  const page = await openSection("General");
  const dialog = page.getByRole("dialog");
  const buttons = dialog.getByRole("button", { name: /^(Download|Check now|Restart to update|Try again)$/ });
  for (const [status, text, button] of steps) {
    await page.bridge.push("updates:status", updates({ version: "2.0.0", ...status }));
    await dialog.getByText(`Ostrel 1.0.0 · ${text}`).waitFor();
    expect(await buttons.allTextContents(), text).toEqual(button ? [button] : []);
    expect(await dialog.getByRole("progressbar").count()).toBe(status.state === "downloading" ? 1 : 0);
  }
});

test("agents are set up in a workspace, and their command in the terminal", async () => {
  const status: AgentAccessStatus = {
    workspace: null,
    cli: "/home/ada/bin/ostrel",
    terminal: { installed: false, location: "/home/ada/.local/bin/ostrel", onPath: false, pathHint: null },
  };
  const page = await openSection("AI agents", {
    "agents:status": () => structuredClone(status),
    "agents:setup": () => {
      status.workspace!.enabled = true;
      return {
        written: ["README.md", "AGENTS.md"],
        unchanged: [],
        skipped: [{ path: "a.md", reason: "It isn't Ostrel's." }],
      };
    },
    "agents:installTerminal": () => {
      Object.assign(status.terminal, { installed: true, pathHint: "export PATH=$HOME/.local/bin:$PATH" });
      return status.terminal;
    },
  });
  await page.getByText("Open a workspace first.").waitFor();
  expect(await page.getByRole("button", { name: "Set up" }).isDisabled()).toBe(true);
  await page.getByRole("button", { name: "Copy path" }).click();
  expect(await page.evaluate(() => navigator.clipboard.readText())).toBe(status.cli);
  await page.getByRole("button", { name: "Add", exact: true }).click();
  await page.getByText("export PATH=$HOME/.local/bin:$PATH").waitFor();
  expect(await page.getByRole("button", { name: "Added" }).isDisabled()).toBe(true);

  status.workspace = { enabled: false, stale: false, version: null };
  await page.getByRole("button", { name: "General" }).click();
  await page.getByRole("button", { name: "AI agents" }).click();
  await page.getByRole("button", { name: "Set up" }).click();
  await page.getByText("Updated README.md, AGENTS.md.").waitFor();
  await page.getByText("a.md: It isn't Ostrel's.").waitFor();
  await page.getByRole("button", { name: "Refresh" }).waitFor();
});
