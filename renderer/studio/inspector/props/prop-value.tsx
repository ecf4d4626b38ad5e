import { Folder } from "lucide-react";
import { useState } from "react";
import {
  classes,
  ColorField,
  fieldClass,
  FilePicture,
  NumberField,
  TextAreaField,
  TextField,
  ToggleField,
  Tooltip,
} from "../../../shell/kit/index.ts";
import { fileName } from "../../../../src/shared/workspace/files.ts";
import type { FileKind } from "./file-kinds.ts";
import { FILE_KIND_ICON, FilePickerDialog } from "./file-picker.tsx";
import { isFileKind, type PropKind } from "./kinds.ts";

export interface PropValueProps {
  /** The field's accessible name. */
  name: string;
  /** Not an object or an array. */
  value: unknown;
  kind: PropKind;
  onChange: (value: unknown) => void;
}

/** The control that fits a value. */
export function PropValue({ name, value, kind, onChange }: PropValueProps) {
  if (typeof value === "boolean") return <ToggleField label={name} checked={value} onChange={onChange} />;
  if (typeof value === "number") return <NumberValue label={name} value={value} onChange={onChange} />;
  if (typeof value !== "string") return <span className="font-mono text-xs text-faint">null</span>;
  const field = { label: name, value, onChange };
  if (isFileKind(kind)) return <FileValue {...field} kind={kind} />;
  if (kind === "color") return <ColorField {...field} />;
  return kind === "text" ? <TextAreaField live {...field} /> : <TextField live {...field} />;
}

interface ValueProps<Value> {
  label: string;
  value: Value;
  onChange: (value: Value) => void;
}

/** Steps by what the number was given to when the field appeared, so that scrubbing doesn't coarsen on the way. */
function NumberValue(field: ValueProps<number>) {
  const [step] = useState(() => stepOf(field.value));
  return <NumberField live step={step} {...field} />;
}

/** 1 for whole numbers, 0.01 for 0.25; never finer than a thousandth. */
export function stepOf(value: number): number {
  const decimals = /\.(\d+)/.exec(String(value))?.[1]!.length ?? 0;
  return Number((10 ** -Math.min(3, decimals)).toFixed(3));
}

const CHOOSE: Record<FileKind, string> = {
  image: "an image",
  video: "a video",
  audio: "an audio file",
  media: "a file",
};

function FileValue({ label, value, kind, onChange }: ValueProps<string> & { kind: FileKind }) {
  const [picking, setPicking] = useState(false);
  const Icon = FILE_KIND_ICON[kind];
  const icon = <Icon className="size-4 text-faint" strokeWidth={1.75} />;
  return (
    <>
      <Tooltip content={value || "Choose from project files"}>
        <button
          type="button"
          aria-label={`Choose ${CHOOSE[kind]} for ${label}`}
          onClick={() => setPicking(true)}
          className={classes(fieldClass, "flex items-center gap-1.5 pl-1 text-left [&_svg]:shrink-0")}
        >
          {kind === "image" && value !== "" ? (
            <FilePicture
              path={value}
              fallback={icon}
              className="kit-checks size-4 shrink-0 rounded-xs object-cover"
            />
          ) : (
            icon
          )}
          <span className={classes("min-w-0 flex-1 truncate", !value && "text-faint")}>
            {fileName(value) || "Choose…"}
          </span>
          <Folder className="size-3.5 text-faint" />
        </button>
      </Tooltip>
      <FilePickerDialog
        open={picking}
        onClose={() => setPicking(false)}
        kind={kind}
        value={value}
        onPick={onChange}
      />
    </>
  );
}
