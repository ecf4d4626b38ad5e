/** How long the start took, step by step, in milliseconds since the process began. */
interface StartupMark {
  label: string;
  at: number;
}

const marks: StartupMark[] = [];
let reported = false;

export function markStartup(label: string): void {
  if (!reported) marks.push({ label, at: process.uptime() * 1000 });
}

/** The last mark. The table is printed once in each run. */
export function reportStartup(label: string, { isPrinted }: { isPrinted: boolean }): void {
  if (reported) return;
  markStartup(label);
  reported = true;
  if (!isPrinted) return;
  const lines = marks.map(({ label, at }, index) => {
    const step = Math.round(at - (marks[index - 1]?.at ?? 0));
    return `  ${label.padEnd(28)} ${String(Math.round(at)).padStart(6)} ms  (+${step})`;
  });
  console.log(["[startup]", ...lines].join("\n"));
}
