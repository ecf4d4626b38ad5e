import { NodeViewWrapper, useEditorState, type ReactNodeViewProps } from "@tiptap/react";
import { Clock, MessageCircle, MonitorPlay, Proportions, Users, type LucideIcon } from "lucide-react";
import { Fragment, useState } from "react";
import { formatSeconds } from "../../../../src/shared/base/times.ts";
import type { VideoFormat } from "../../../../src/shared/schema/manifest.ts";
import type { BriefDetails } from "../../../../src/shared/workspace/brief.ts";
import { api } from "../../../api.ts";
import { FormatList, toastError } from "../../../shell/kit/index.ts";
import { useWorkspace } from "../../../shell/workspace/index.ts";
import { formatMinutes, parseMinutes } from "../document/length.ts";

const TEXTS = [
  {
    name: "platform",
    label: "Platform",
    icon: MonitorPlay,
    placeholder: "Where it will be watched, e.g. YouTube, website hero, LinkedIn",
  },
  {
    name: "audience",
    label: "Audience",
    icon: Users,
    placeholder: "Who is watching and what they already know",
  },
  {
    name: "tone",
    label: "Tone",
    icon: MessageCircle,
    placeholder: "e.g. Friendly, confident, plain English",
  },
] as const;

const FIELD =
  "h-8 min-w-0 rounded-md border border-transparent px-2 text-ellipsis transition-colors outline-none placeholder:text-faint hover:bg-hover focus:border-accent focus:bg-field focus:ring-3 focus:ring-accent-ring aria-invalid:border-danger! aria-invalid:ring-danger-soft";

export function BriefDetailsView({ editor }: ReactNodeViewProps) {
  // The view's own `node` arrives a moment late, and a field would lose its cursor over that.
  const details = useEditorState({ editor, selector: () => editor.state.doc.child(1).attrs as BriefDetails });
  const set = (name: keyof BriefDetails, value: unknown) => {
    const { tr, doc } = editor.state;
    editor.view.dispatch(tr.setNodeAttribute(doc.child(0).nodeSize, name, value));
  };
  return (
    <NodeViewWrapper className="mb-7 grid grid-cols-[132px_minmax(0,1fr)] gap-y-0.5 border-b border-line pb-5 text-base select-none">
      <Label icon={Clock} text="Target length" />
      <LengthField
        seconds={details.targetLengthSeconds}
        onChange={(seconds) => set("targetLengthSeconds", seconds)}
      />
      <Label icon={Proportions} text="Formats" />
      <Formats />
      {TEXTS.map(({ name, label, icon, placeholder }) => (
        <Fragment key={name}>
          <Label icon={icon} text={label} />
          <input
            aria-label={label}
            placeholder={placeholder}
            value={details[name]}
            onChange={(event) => set(name, event.target.value)}
            className={FIELD}
          />
        </Fragment>
      ))}
    </NodeViewWrapper>
  );
}

const Label = ({ icon: Icon, text }: { icon: LucideIcon; text: string }) => (
  <span className="flex h-8 items-center gap-2 text-sm text-muted">
    <Icon size={15} />
    {text}
  </span>
);

function LengthField({
  seconds,
  onChange,
}: {
  seconds: number | null;
  onChange: (seconds: number | null) => void;
}) {
  /** What is typed, and the length from before. */
  const [edit, setEdit] = useState<{ input: string; before: number | null }>();
  const isInvalid = (input = "") => input.trim() !== "" && parseMinutes({ input }) === null;
  const length = edit ? parseMinutes(edit) : seconds;
  return (
    <div className="flex items-center gap-2 text-muted">
      <input
        aria-label="Target length in minutes"
        aria-invalid={isInvalid(edit?.input)}
        placeholder="1:30"
        value={edit?.input ?? formatMinutes({ seconds })}
        onChange={({ target: { value: input } }) => {
          setEdit({ input, before: edit ? edit.before : seconds });
          if (!isInvalid(input)) onChange(parseMinutes({ input }));
        }}
        onBlur={() => {
          // Each valid beginning of the text was reported.
          if (edit && isInvalid(edit.input)) onChange(edit.before);
          setEdit(undefined);
        }}
        className={`${FIELD} w-16 text-ink tabular-nums`}
      />
      {length ? edit && formatSeconds(length) : "minutes"}
    </div>
  );
}

/** Formats belong to the video, not to the brief: they are saved at once. */
function Formats() {
  const { activeVideo, refresh } = useWorkspace();
  const save = (formats: VideoFormat[]) => {
    if (activeVideo) api.videos.updateSettings(activeVideo.slug, { formats }).then(refresh).catch(toastError);
  };
  return (
    <div className="flex min-h-8 items-center px-2 py-0.5">
      <FormatList compact formats={activeVideo?.formats ?? []} onChange={save} />
    </div>
  );
}
