/**
 * Vets the arguments of an ffmpeg command that a model wrote. It runs in a scratch folder, so a relative path is
 * harmless: what is refused would leave that folder, reach the network or a device, or load code.
 */
import { isMetaName } from "../../../workspace/index.ts";
import { OperationError } from "../operation-error.ts";
import { parseGraph, type GraphFilter } from "./graph.ts";
import * as tables from "./tables.ts";

/** Throws for arguments that may not run. Returns the filters of their graphs. */
export function checkFfmpegArgs(args: readonly unknown[]): GraphFilter[] {
  const filters: GraphFilter[] = [];
  let previous: string | null = null;
  for (const arg of args) {
    if (typeof arg !== "string") throw new OperationError("Every argument must be a string.");
    const option = /^-\D/.test(arg) ? arg.split(":")[0]! : null;
    const reason = option && reasonAgainst(option);
    if (reason) throw new OperationError(`${arg} isn't allowed: ${reason}.`);
    if (arg === "-" || (!option && (!previous || tables.SWITCHES.has(previous)))) throw secondOutput(arg);
    checkProtocol(arg);
    if (tables.NAMES_BLOCKED_FILTER.test(arg)) throw new OperationError(BLOCKED_FILTER);
    if (previous) filters.push(...checkValue(previous, arg));
    previous = option;
  }
  return filters;
}

/** "-noreport" writes a report too. */
const reasonAgainst = (option: string): string | undefined =>
  tables.BLOCKED_OPTIONS.find(([rule]) => rule.test(option) || rule.test(option.replace(/^-no/, "-")))?.[1];

export const secondOutput = (arg: string) =>
  new OperationError(
    `"${arg}" would be read as another output file. The tool writes the one output; put values right after their option.`,
  );

const BLOCKED_FILTER =
  "The movie, amovie, sendcmd and zmq filters aren't allowed; add files through the inputs list.";

function checkProtocol(text: string): void {
  if (tables.SCHEME.test(text))
    throw new OperationError(`"${text}" names a protocol or URL. Only workspace files can be read.`);
}

function checkValue(option: string, value: string): GraphFilter[] {
  // A format with several names also answers to all of them at once: "stream_segment,ssegment".
  const formats = option === "-f" || option === "-format" ? value.toLowerCase().split(",") : [];
  if (formats.some((format) => tables.BLOCKED_FORMATS.has(format))) {
    throw new OperationError(
      `-f ${value} isn't allowed: it streams, segments, reads a list, or opens a device. Write one ordinary file.`,
    );
  }
  if (tables.FILTER_OPTIONS.has(option)) {
    const filters = parseGraph(value);
    filters.forEach(checkFilter);
    return filters;
  }
  if (option !== "-metadata" && pathsIn(value).some(leadsOutside))
    throw new OperationError(`${option} ${value} isn't allowed: it reads or writes extra files.`);
  return [];
}

function checkFilter(filter: GraphFilter): void {
  const { name, options } = filter;
  if (tables.BLOCKED_FILTERS.has(name)) throw new OperationError(BLOCKED_FILTER);
  if (tables.PLUGIN_FILTERS.has(name))
    throw new OperationError("The ladspa, lv2 and frei0r filters aren't allowed: they load code.");
  if (tables.CAPTURE_FILTERS.has(name))
    throw new OperationError(`The ${name} filter isn't allowed: it records the screen.`);
  const key = options.find(({ key }) => key?.startsWith("/"))?.key;
  if (key) throw new OperationError(`${key} isn't allowed: it reads the option's value from a file.`);
  for (const file of filterFiles(filter)) {
    checkProtocol(file);
    if (leadsOutside(file)) throw refusedFile(file);
  }
}

/** All that may be the name of a file: which options name one differs between versions. */
export const filterFiles = ({ options }: GraphFilter): string[] =>
  options.filter(({ key }) => key !== "text").flatMap(({ value }) => pathsIn(value));

/** A value may be a list of options itself ("path=…|name=…"), with one more level of quotes and escapes. */
const pathsIn = (value: string): string[] =>
  [value, value.replace(/['"\\]/g, "")].flatMap((text) => [text, ...text.split(/[=|&:,;]/)]).filter(Boolean);

function leadsOutside(file: string): boolean {
  const segments = file.trim().split(/[/\\]/);
  return (
    /^([/\\]|[a-z]:)/i.test(file.trim()) ||
    segments.some((segment) => segment === ".." || isMetaName(segment))
  );
}

export const refusedFile = (file: string) =>
  new OperationError(
    `The filter file "${file}" must be a workspace path such as assets/luts/look.cube (relative, not under .ostrel/).`,
  );
