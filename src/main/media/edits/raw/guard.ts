/**
 * Vets the arguments of an ffmpeg command that a model wrote. The command may read workspace files and write its one
 * output; it may reach nothing outside the workspace, replace nothing, and load no code.
 */
import path from "node:path";
import {
  existsInside,
  isMetaName,
  leadsInside,
  realPath,
  resolveInside,
  toRel,
} from "../../../workspace/index.ts";
import { OperationError } from "../operation-error.ts";
import { isTaken } from "../outputs.ts";
import { parseGraph, type GraphFilter } from "./graph.ts";
import * as tables from "./tables.ts";

/** Throws for arguments that may not run. Returns the filters of their graphs. */
export function checkFfmpegArgs({ root, args }: { root: string; args: readonly unknown[] }): GraphFilter[] {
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
    if (previous) filters.push(...checkValue(root, previous, arg));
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

function checkValue(root: string, option: string, value: string): GraphFilter[] {
  // A format with several names also answers to all of them at once: "stream_segment,ssegment".
  const formats = option === "-f" || option === "-format" ? value.toLowerCase().split(",") : [];
  if (formats.some((format) => tables.BLOCKED_FORMATS.has(format))) {
    throw new OperationError(
      `-f ${value} isn't allowed: it streams, segments, reads a list, or opens a device. Write one ordinary file.`,
    );
  }
  if (tables.ENCODER_PARAMETERS.test(option)) checkEncoderParameters(option, value);
  const filters = tables.FILTER_OPTIONS.has(option) ? parseGraph(value) : [];
  for (const filter of filters) checkFilter(root, filter);
  return filters;
}

function checkEncoderParameters(option: string, parameters: string): void {
  for (const parameter of parameters.replaceAll("'", "").split(":")) {
    const [key = "", value = ""] = parameter
      .toLowerCase()
      .replaceAll("_", "-")
      .split("=")
      .map((part) => part.trim());
    const name = key.replace(/^-+/, "");
    // Whatever its name, no parameter holds a path; a slash between digits is a fraction.
    const namesFile =
      /\\|\.\.|(?<!\d)\/|\/(?!\d)/.test(parameter) ||
      tables.FILE_PARAMETER.test(name) ||
      (tables.MATRIX_PARAMETER.test(name) && !tables.BUILT_IN_MATRIX.test(value));
    if (namesFile)
      throw new OperationError(`${option} ${parameter} isn't allowed: it reads or writes extra files.`);
  }
}

function checkFilter(root: string, { name, options }: GraphFilter): void {
  if (tables.BLOCKED_FILTERS.has(name)) throw new OperationError(BLOCKED_FILTER);
  if (tables.PLUGIN_FILTERS.has(name))
    throw new OperationError("The ladspa, lv2 and frei0r filters aren't allowed: they load code.");
  for (const { key, value } of options) {
    if (key?.startsWith("/"))
      throw new OperationError(`${key} isn't allowed: it reads the option's value from a file.`);
    if (key === "text" || value === "" || value === "-") continue;
    // Which options name files differs between versions, so no value at all may look like a way out.
    checkProtocol(value);
    if (leadsOutside(value) || (key && tables.FILE_KEYS.has(key) && value.includes(":")))
      throw refusedFile(value);
    if (tables.isWritten(name, key)) checkWritten(root, value);
    // Filters can draw a file's text.
    if (existsInside(root, value) && !leadsInside(root, value)) throw refusedFile(value);
  }
  // These write a file of a fixed name unless they are told another.
  const has = (wanted: string) =>
    options.some(({ key }, index) => key === wanted || (key === null && index === 0));
  if (name === "vidstabdetect" && !has("result")) checkWritten(root, "transforms.trf");
  if (name === "vidstabtransform" && options.some(({ key }) => key === "debug" || key === null))
    checkWritten(root, "global_motions.trf");
}

/** Some values are lists of options themselves ("path=…|name=…"), with one more level of quotes and escapes. */
function leadsOutside(value: string): boolean {
  return [value, value.replace(/['"\\]/g, "")]
    .flatMap((text) => [text, ...text.split(/[=|&]/)])
    .some((file) => {
      const segments = file.trim().split(/[/\\]/);
      return (
        /^([/\\]|[a-z]:)/i.test(file.trim()) ||
        segments.some((segment) => segment === ".." || isMetaName(segment))
      );
    });
}

function checkWritten(root: string, file: string): void {
  const absolute = resolveInside(root, file);
  // A "%" makes it a pattern for other names, and a linked folder may lead anywhere.
  const folder = path.dirname(absolute);
  const isPlain =
    !/[%\\]/.test(file) &&
    (!isTaken(folder) || toRel(realPath(root), realPath(folder)) === toRel(root, folder));
  if (!isPlain) throw refusedFile(file);
  if (isTaken(absolute))
    throw new OperationError(
      `The filter file "${file}" already exists. Media edits never overwrite a file; choose a new name.`,
    );
}

const refusedFile = (file: string) =>
  new OperationError(
    `The filter file "${file}" must be a workspace path such as assets/luts/look.cube (relative, not under .ostrel/).`,
  );
