/*
 * Shows a scene's plan as a read-only list of labelled rows. The voiceover row disappears when
 * there is no voiceover, while the visual, the on-screen text and the components say so when they
 * are empty. The sources come from sceneSources and are looked up in SOURCES for icon and label; a
 * source without an entry there is left out.
 */
import { Box } from "lucide-react";
import type { ReactNode } from "react";
import type { Scene } from "../../../../src/shared/workspace/storyboard.ts";
import { sceneSources } from "../scenes.ts";
import { componentName } from "./components-panel.tsx";
import { SOURCES } from "./media-editor.tsx";

/** The scene at a glance. */
export const DetailsPanel = ({ scene, voiceover }: { scene: Scene; voiceover: string }) => (
  <dl className="-mt-3 divide-y divide-line select-text">
    {voiceover && (
      <Summary label="Voiceover">
        <p className="border-l-2 border-accent-line pl-3 italic">“{voiceover}”</p>
      </Summary>
    )}
    <Summary label="Visual">{scene.visual || <Empty>No visual described yet.</Empty>}</Summary>
    <Summary label="On-screen text">{scene.onScreenText || <Empty>No text on screen.</Empty>}</Summary>
    <Summary label="Made with">
      {sceneSources(scene)
        .flatMap((source) => SOURCES.find(({ id }) => id === source) ?? [])
        .map(({ id, icon: Icon, label }) => (
          <Chip key={id} icon={<Icon size={13} />} label={label} />
        ))}
    </Summary>
    <Summary label="Components">
      {scene.components.map((path) => (
        <Chip key={path} icon={<Box size={13} />} label={componentName(path)} />
      ))}
      {scene.components.length === 0 && <Empty>None planned.</Empty>}
    </Summary>
  </dl>
);

/**
 * Line breaks in the scene's texts are kept by whitespace-pre-line, and long unbroken words wrap
 * instead of widening the column. The same wrapping row holds plain text and chips alike.
 */
const Summary = ({ label, children }: { label: string; children: ReactNode }) => (
  <div className="grid grid-cols-[110px_minmax(0,1fr)] items-baseline gap-3 py-3.5">
    <dt className="text-sm text-muted">{label}</dt>
    <dd className="flex flex-wrap gap-1.5 wrap-anywhere whitespace-pre-line">{children}</dd>
  </div>
);

const Empty = ({ children }: { children: string }) => <span className="text-faint italic">{children}</span>;

/**
 * Aligned by the label's baseline so that a chip sits level with the row's heading; the icon alone
 * is centred, having no text baseline of its own.
 */
const Chip = ({ icon, label }: { icon: ReactNode; label: string }) => (
  <span className="inline-flex items-baseline gap-1.5 rounded-sm bg-hover px-2 py-1 text-xs [&_svg]:self-center [&_svg]:text-muted">
    {icon}
    {label}
  </span>
);
