const VERSION = /^v?(\d+)\.(\d+)\.(\d+)(-[\w.-]+)?(?:\+[\w.-]+)?$/;

/** Whether a version is a release that is higher than the running one. Trial versions are never offered. */
export function isUpdate(offered: string, running: string): boolean {
  const next = parseVersion(offered);
  const own = parseVersion(running);
  if (next.isTrial) return false;
  const difference = next.numbers.map((number, place) => number - own.numbers[place]!).find(Boolean);
  return difference === undefined ? own.isTrial : difference > 0;
}

function parseVersion(text: string): { numbers: number[]; isTrial: boolean } {
  const parts = VERSION.exec(text);
  if (!parts) throw new Error(`"${text}" is no version.`);
  return { numbers: parts.slice(1, 4).map(Number), isTrial: parts[4] !== undefined };
}
