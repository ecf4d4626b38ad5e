import {
  AudioLines,
  Bold,
  CircleAlert,
  Clapperboard,
  Copy,
  Download,
  Gauge,
  Image,
  Info,
  Layers,
  Lock,
  Maximize,
  PanelRight,
  Pencil,
  Plus,
  RefreshCw,
  Sparkles,
  Trash2,
  TriangleAlert,
  Upload,
  Wallet,
} from "lucide-react";
import { useState, type ReactNode } from "react";
import { FORMAT_PRESETS, toFormat } from "../../../../src/shared/formats.ts";
import type { VideoFormat } from "../../../../src/shared/schema/manifest.ts";
import { showPage } from "../../../page.tsx";
import {
  AppLogo,
  Badge,
  Banner,
  Button,
  Checkbox,
  Choice,
  Choices,
  ColorField,
  ConfirmDialog,
  ContextMenu,
  CopyButton,
  Dialog,
  EmptyState,
  FormatList,
  FormField,
  IconButton,
  Input,
  Keys,
  Knob,
  KnobGrid,
  Menu,
  MenuCheck,
  MenuChoice,
  MenuItem,
  MenuLabel,
  MenuSeparator,
  Meter,
  NumberField,
  Popover,
  PreviewPlayer,
  PrimaryFormatPicker,
  Progress,
  ReadOnlyField,
  rowGridClass,
  rowLabelClass,
  SegmentedField,
  Select,
  SliderField,
  Spinner,
  SplitPane,
  SubMenu,
  Tabs,
  TextArea,
  TextAreaField,
  TextField,
  toast,
  ToggleField,
  useTheme,
  ViewToolbar,
  type Confirmation,
  type ToolbarAction,
} from "../index.ts";

/** Every control in its states, for the eyes of those who build Ostrel. */
function Gallery() {
  return (
    <main className="h-full overflow-y-auto">
      <div className="mx-auto flex max-w-290 flex-col gap-12 px-8 py-10">
        <Heading />
        <Colours />
        <Type />
        <Buttons />
        <Above />
        <Panel />
        <Forms />
        <Toolbars />
        <Formats />
        <Players />
        <Messages />
        <Layout />
      </div>
    </main>
  );
}

const Section = ({ id, title, children }: { id: string; title: string; children: ReactNode }) => (
  <section id={id} className="flex flex-col gap-4">
    <h2 className="border-b border-line pb-2 font-display text-lg font-semibold">{title}</h2>
    {children}
  </section>
);
const Line = ({ children }: { children: ReactNode }) => (
  <div className="flex flex-wrap items-center gap-3">{children}</div>
);

function Heading() {
  const { preference, setPreference } = useTheme();
  return (
    <header className="flex items-center justify-between">
      <AppLogo size={30} wordmark />
      <SegmentedField
        size="md"
        label="Theme"
        value={preference}
        onChange={setPreference}
        options={[
          { value: "system", label: "System" },
          { value: "light", label: "Light" },
          { value: "dark", label: "Dark" },
        ]}
      />
    </header>
  );
}

const ROLES = [
  ["canvas", "panel", "raised", "sunken", "field", "hover", "press", "line", "line-strong"],
  ["ink", "muted", "faint", "accent", "accent-strong", "accent-ink", "accent-soft", "accent-line"],
  ["danger", "danger-ink", "danger-soft", "warning", "warning-ink", "warning-soft", "success", "success-ink"],
];

const Colours = () => (
  <Section id="colours" title="Colour roles">
    {ROLES.map((roles) => (
      <Line key={roles[0]}>
        {roles.map((role) => (
          <div key={role} className="w-24">
            <div style={{ background: `var(--${role})` }} className="h-10 rounded-md border border-line" />
            <span className="text-2xs text-muted">{role}</span>
          </div>
        ))}
      </Line>
    ))}
  </Section>
);

const Type = () => (
  <Section id="type" title="Type">
    <p className="font-display text-2xl font-bold">Explainer videos you can edit</p>
    <p className="font-display text-xl font-semibold">Let's start with the story</p>
    <p className="font-display text-lg font-semibold">Recent workspaces</p>
    <p className="text-md">A workspace is a folder that holds your videos, components, and assets.</p>
    <p>Body text, 13.5 px. Approve the storyboard to unlock the media stage.</p>
    <p className="text-sm">Controls, 13 px. Render video</p>
    <p className="text-xs text-muted">Notes, 12 px. Saved a moment ago</p>
    <p className="font-mono text-2xs text-muted">Figures, 11 px. 00:12.48 / 01:30.00 · 1920×1080</p>
  </Section>
);

function Buttons() {
  const [pressed, setPressed] = useState(true);
  return (
    <Section id="buttons" title="Buttons">
      <Line>
        <Button variant="solid" icon={<Sparkles />}>
          Build with AI
        </Button>
        <Button icon={<Upload />}>Render video</Button>
        <Button variant="ghost">Cancel</Button>
        <Button variant="danger" icon={<Trash2 />}>
          Delete video
        </Button>
        <Button busy disabled>
          Saving
        </Button>
        <Button disabled tooltip="Approve the storyboard to unlock">
          Locked
        </Button>
        <Button variant="solid" disabled>
          Approve
        </Button>
        <Button pressed={pressed} onClick={() => setPressed(!pressed)} icon={<PanelRight />}>
          Inspector
        </Button>
      </Line>
      <Line>
        <Button size="sm" icon={<Plus />}>
          Add track
        </Button>
        <Button size="sm" variant="solid">
          Apply
        </Button>
        <Button size="lg" variant="solid">
          Continue
        </Button>
        <Button size="lg" icon={<Clapperboard />}>
          New workspace…
        </Button>
        <IconButton label="Bold" icon={<Bold />} pressed />
        <IconButton label="Copy" icon={<Copy />} />
        <IconButton label="Reload" icon={<RefreshCw />} variant="outline" />
        <IconButton size="sm" label="Lock track" icon={<Lock />} />
        <IconButton label="Fit" icon={<Maximize />} disabled />
        <CopyButton text="copied from the gallery" />
      </Line>
    </Section>
  );
}

function Above() {
  const [open, setOpen] = useState<"dialog" | "sections">();
  const [confirmation, setConfirmation] = useState<Confirmation | null>(null);
  const [muted, setMuted] = useState(true);
  const [format, setFormat] = useState("16x9");
  const [section, setSection] = useState("general");
  const close = () => setOpen(undefined);
  const remove = () =>
    setConfirmation({
      title: "Delete this track?",
      description: "Its 4 clips go with it. You can undo this until you close the video.",
      confirm: "Delete track",
      run: () => new Promise((done) => setTimeout(done, 1200)),
    });
  const entries = (
    <>
      <MenuLabel>Track</MenuLabel>
      <MenuItem icon={<Pencil />} end="F2">
        Rename
      </MenuItem>
      <MenuItem disabled icon={<Copy />}>
        Duplicate
      </MenuItem>
      <SubMenu icon={<Layers />} label="Move to">
        <MenuItem>Titles</MenuItem>
        <MenuItem>Narration</MenuItem>
      </SubMenu>
      <MenuSeparator />
      <MenuCheck checked={muted} onChange={setMuted}>
        Muted
      </MenuCheck>
      <MenuSeparator />
      <MenuChoice
        label="Format"
        value={format}
        onChange={setFormat}
        options={[
          { value: "16x9", label: "16:9", end: "1920×1080 · primary" },
          { value: "9x16", label: "9:16", end: "1080×1920" },
        ]}
      />
      <MenuSeparator />
      <MenuItem danger icon={<Trash2 />} onSelect={remove}>
        Delete track
      </MenuItem>
    </>
  );
  return (
    <Section id="above" title="Above the screen">
      <Line>
        <Menu trigger={<Button>Menu</Button>} width={260}>
          {entries}
        </Menu>
        <ContextMenu menu={entries} width={260}>
          <div className="rounded-md border border-dashed border-line-strong px-3 py-1.5 text-sm text-muted">
            Secondary click here
          </div>
        </ContextMenu>
        <Popover label="Checklist" trigger={<Button>Popover</Button>}>
          <p className="text-sm">Every scene has a picture, and the narration is recorded.</p>
        </Popover>
        <Button onClick={() => setOpen("dialog")}>Dialog</Button>
        <Button onClick={() => setOpen("sections")}>Dialog with sections</Button>
        <Button onClick={remove}>Confirm</Button>
        <Button
          onClick={() =>
            toast.success("Render complete", {
              description: "launch-16x9.mp4",
              action: { label: "Show in folder", onClick: () => {} },
              duration: 60_000,
            })
          }
        >
          Notice
        </Button>
        <Button onClick={() => toast.error("A render is already running.", { duration: 60_000 })}>
          Error
        </Button>
      </Line>
      <ConfirmDialog confirmation={confirmation} onClose={() => setConfirmation(null)} />
      <Dialog
        open={open === "dialog"}
        onClose={close}
        title="New video"
        description="Tell us what it's about. You can change everything later."
        footer={
          <>
            <Button onClick={close}>Cancel</Button>
            <Button variant="solid" onClick={close}>
              Create video
            </Button>
          </>
        }
      >
        <div className="flex flex-col gap-4">
          <FormField label="Title">
            <Input placeholder="How photosynthesis works" />
          </FormField>
          <FormField label="Description">
            <TextArea rows={3} placeholder="Who it's for, what it should cover, tone, and rough length." />
          </FormField>
        </div>
      </Dialog>
      <Dialog
        open={open === "sections"}
        onClose={close}
        title="Settings"
        hideTitle
        flush
        width={900}
        height={520}
        focus="dialog"
      >
        <Tabs
          label="Sections"
          orientation="vertical"
          heading={<h2 className="px-2.5 pt-1 pb-2 text-xs font-medium text-muted">Settings</h2>}
          value={section}
          onChange={setSection}
          tabs={[
            { id: "account", label: "Account" },
            { id: "general", label: "General" },
            { id: "agents", label: "AI agents" },
          ]}
        >
          <div className="p-6">
            <h3 className="font-display text-lg font-semibold">General</h3>
            <p className="mt-1 text-muted">Appearance, startup behaviour and updates.</p>
          </div>
        </Tabs>
      </Dialog>
    </Section>
  );
}

const Row = ({ label, children }: { label: string; children: ReactNode }) => (
  <div className={`${rowGridClass} min-h-8`}>
    <span className={rowLabelClass}>{label}</span>
    <div className="flex min-w-0 items-center">{children}</div>
  </div>
);

function Panel() {
  const [text, setText] = useState("Chlorophyll catches the light");
  const [number, setNumber] = useState(12.5);
  const [gain, setGain] = useState(0.4);
  const [on, setOn] = useState(true);
  const [mode, setMode] = useState<string>("blur");
  const [colour, setColour] = useState("#bf206880");
  const [knobs, setKnobs] = useState<Record<string, number>>({
    Volume: 0.8,
    Rumble: 0,
    Noise: 0.35,
    Air: 0.5,
  });
  const level = (value: number) => (value === 0 ? "Off" : `${Math.round(value * 100)}%`);
  return (
    <Section id="panel" title="Fields of property panels">
      <div className="flex flex-wrap gap-8">
        <div className="flex w-75 flex-col rounded-lg border border-line bg-panel p-3">
          <Row label="Title">
            <TextField label="Title" value={text} onChange={setText} />
          </Row>
          <Row label="Notes">
            <TextAreaField label="Notes" value={text} onChange={setText} />
          </Row>
          <Row label="Duration">
            <NumberField label="Duration" value={number} onChange={setNumber} min={0} step={0.5} unit="s" />
          </Row>
          <Row label="Copies">
            <NumberField label="Copies" stepper value={3} onChange={() => {}} />
          </Row>
          <Row label="Gain">
            <SliderField label="Gain" value={gain} onChange={setGain} min={0} max={1} step={0.01} />
          </Row>
          <Row label="Opacity">
            <SliderField
              label="Opacity"
              value={gain}
              onChange={setGain}
              min={0}
              max={1}
              step={0.01}
              format={level}
            />
          </Row>
          <Row label="Loop">
            <ToggleField label="Loop" checked={on} onChange={setOn} />
          </Row>
          <Row label="Muted">
            <ToggleField label="Muted" checked={!on} onChange={(muted) => setOn(!muted)} />
          </Row>
          <Row label="Background">
            <SegmentedField
              label="Background"
              value={mode}
              onChange={setMode}
              options={[
                { value: "original", label: "None", title: "As it was filmed" },
                { value: "blur", label: "Blur", title: "Soften what is behind you" },
                { value: "replace", label: "Swap", title: "Put a picture there" },
              ]}
            />
          </Row>
          <Row label="Colour">
            <ColorField label="Colour" value={colour} onChange={setColour} />
          </Row>
          <Row label="Component">
            <ReadOnlyField copy value="components/charts/animated-bar-chart.tsx" />
          </Row>
          <Row label="Disabled">
            <NumberField label="Disabled" disabled value={8} unit="px" onChange={() => {}} />
          </Row>
        </div>
        <div className="w-60 rounded-lg border border-line bg-panel p-3">
          <KnobGrid>
            {Object.entries(knobs).map(([label, value]) => (
              <Knob
                key={label}
                label={label}
                value={value}
                min={0}
                max={1}
                step={0.01}
                defaultValue={0}
                format={level}
                help="Drag up or down, or turn the wheel."
                onChange={(now) => setKnobs({ ...knobs, [label]: now })}
              />
            ))}
            <Knob
              disabled
              label="De-ess"
              value={0.3}
              min={0}
              max={1}
              step={0.01}
              defaultValue={0}
              format={level}
              onChange={() => {}}
            />
          </KnobGrid>
        </div>
        <div className="w-24">
          <Knob
            size="md"
            label="Loudness"
            value={gain}
            min={0}
            max={1}
            step={0.01}
            defaultValue={0.5}
            format={level}
            onChange={setGain}
          />
        </div>
      </div>
    </Section>
  );
}

function Forms() {
  const [agreed, setAgreed] = useState(true);
  const [tier, setTier] = useState("fast");
  const [voice, setVoice] = useState("ada");
  return (
    <Section id="forms" title="Forms and choices">
      <div className="grid grid-cols-2 gap-8">
        <div className="flex flex-col gap-4">
          <FormField label="Email" hint="We send a code, no password needed.">
            <Input type="email" placeholder="you@example.com" />
          </FormField>
          <FormField label="Service URL" error="That isn't a web address.">
            <Input mono defaultValue="http//service" />
          </FormField>
          <Line>
            <Select
              label="Voice"
              value={voice}
              onChange={setVoice}
              options={[
                { value: "ada", label: "Ada", detail: "warm, British" },
                { value: "noor", label: "Noor", detail: "bright" },
                { value: "tom", label: "Tom", disabled: true },
              ]}
              className="w-52"
            />
            <Select
              label="Speed"
              size="sm"
              variant="ghost"
              value="1"
              onChange={() => {}}
              options={Array.from({ length: 40 }, (_, speed) => ({ value: `${speed}`, label: `${speed}×` }))}
            />
          </Line>
          <Checkbox label="Agree" checked={agreed} onChange={setAgreed}>
            I agree to the Terms
          </Checkbox>
          <Checkbox label="Some" checked="mixed" onChange={() => {}}>
            3 of 8 clips
          </Checkbox>
        </div>
        <Choices label="Tier" value={tier} onChange={setTier} className="flex flex-col gap-2">
          {["fast", "quality", "ultimate"].map((id, index) => (
            <Choice key={id} value={id} className="flex items-center gap-4 p-4">
              <span className="flex-1">
                <span className="flex items-center gap-2 font-medium capitalize">
                  {id} {index === 0 && <Badge tone="accent">Recommended</Badge>}
                </span>
                <span className="text-sm text-muted">Quick and economical for ideas and drafts.</span>
              </span>
              <span className="flex w-36 flex-col gap-1">
                <Meter icon={<Wallet />} label="Cost" value={1 + 2 * index} />
                <Meter icon={<Gauge />} label="Speed" value={5 - 2 * index} />
                <Meter icon={<Sparkles />} label="Quality" value={1 + 2 * index} />
              </span>
            </Choice>
          ))}
        </Choices>
      </div>
    </Section>
  );
}

const ACTIONS: ToolbarAction[] = [
  { id: "import", label: "Import files", icon: <Download />, onSelect: () => {} },
  { id: "generate", label: "Generate images", icon: <Image />, onSelect: () => {}, busy: true },
  {
    id: "build",
    label: "Build",
    icon: <Sparkles />,
    onSelect: () => {},
    priority: "primary",
    emphasis: "solid",
  },
  {
    id: "snap",
    label: "Snapping",
    icon: <AudioLines />,
    onSelect: () => {},
    priority: "menu",
    pressed: true,
  },
];

const Toolbars = () => (
  <Section id="toolbars" title="View toolbar">
    {[1000, 620, 470, 330].map((width) => (
      <div key={width} style={{ width }} className="rounded-md border border-line">
        <ViewToolbar
          title="Storyboard"
          meta="12 scenes · 1m 30s"
          status={<Badge tone="warning">2 missing</Badge>}
          controls={
            <SegmentedField
              label="View"
              value="grid"
              onChange={() => {}}
              options={[
                { value: "grid", label: "Grid" },
                { value: "list", label: "List" },
              ]}
            />
          }
          controlsMenu={
            <MenuChoice
              label="View"
              value="grid"
              onChange={() => {}}
              options={[
                { value: "grid", label: "Grid" },
                { value: "list", label: "List" },
              ]}
            />
          }
          actions={ACTIONS}
        />
      </div>
    ))}
  </Section>
);

function Formats() {
  const [format, setFormat] = useState<VideoFormat>(toFormat(FORMAT_PRESETS[0]));
  const [formats, setFormats] = useState<VideoFormat[]>(
    [FORMAT_PRESETS[0], FORMAT_PRESETS[2]!].map(toFormat),
  );
  return (
    <Section id="formats" title="Formats">
      <div className="grid grid-cols-2 gap-8">
        <PrimaryFormatPicker value={format} onChange={setFormat} />
        <div className="flex flex-col gap-4">
          <FormatList formats={formats} onChange={setFormats} />
          <FormatList compact formats={formats} onChange={setFormats} />
        </div>
      </div>
    </Section>
  );
}

function Players() {
  const [time, setTime] = useState(4.2);
  const [loop, setLoop] = useState(true);
  const [muted, setMuted] = useState(false);
  const bars = Array.from({ length: 160 }, (_, bar) =>
    bar > 60 && bar < 70 ? null : Math.abs(Math.sin(bar / 7) * Math.cos(bar / 3)),
  );
  const player = {
    onTogglePlay: () => {},
    onSeek: setTime,
    loop,
    onLoopChange: setLoop,
    muted,
    onMutedChange: setMuted,
  };
  return (
    <Section id="players" title="Players">
      <div className="grid grid-cols-2 gap-8">
        {[bars, undefined].map((waveform, index) => (
          <PreviewPlayer
            key={index}
            {...player}
            className="h-60 rounded-lg border border-line"
            state={{ time, duration: 12, playing: index === 1 }}
            viewport={<div className="grid size-full place-items-center text-muted">Viewport</div>}
            waveform={waveform}
            note={index === 1 ? "Shows the saved file" : undefined}
          />
        ))}
      </div>
    </Section>
  );
}

const Messages = () => (
  <Section id="messages" title="Messages and marks">
    <Banner tone="danger" icon={<CircleAlert />} actions={<Button size="sm">Show problems</Button>}>
      This video has 2 problems.
    </Banner>
    <Banner tone="warning" icon={<TriangleAlert />}>
      video.json has errors, so the preview is showing the last valid timeline.
    </Banner>
    <Banner icon={<Info />}>Video models are chosen for each board in the Media tab.</Banner>
    <Line>
      <Badge>Outside</Badge>
      <Badge tone="accent">Primary</Badge>
      <Badge tone="success">Ready</Badge>
      <Badge tone="warning">3</Badge>
      <Badge tone="danger">2</Badge>
      <Keys keys={["Ctrl", "K"]} />
      <Spinner />
      <div className="w-44">
        <Progress label="Rendering" value={0.4} />
      </div>
      <div className="w-44">
        <Progress label="Working" />
      </div>
    </Line>
    <div className="rounded-lg border border-line">
      <EmptyState
        icon={<Clapperboard />}
        title="Your storyboard starts here"
        actions={
          <>
            <Button variant="solid" icon={<Sparkles />}>
              Plan with AI
            </Button>
            <Button>Start blank</Button>
          </>
        }
      >
        Each scene says what's seen while the narration speaks. The assistant can draft them from your script.
      </EmptyState>
    </div>
  </Section>
);

const Layout = () => (
  <Section id="layout" title="Split pane">
    <div className="flex h-40 overflow-hidden rounded-lg border border-line">
      <SplitPane
        label="Resize panel"
        defaultWidth={300}
        min={200}
        max={420}
        restMin={320}
        pane={<div className="flex-1 bg-panel p-4 text-muted">Assistant</div>}
      >
        <div className="p-4 text-muted">Work</div>
      </SplitPane>
    </div>
  </Section>
);

showPage(<Gallery />);
