import { ArrowUpDown, TriangleAlert, X } from "lucide-react";
import { useEffect, useRef, useState, type RefObject } from "react";
import { plural } from "../../../../src/shared/base/plural.ts";
import type { Voice } from "../../../../src/shared/voices.ts";
import {
  AudioPlayerProvider,
  Banner,
  bringIntoView,
  Button,
  Dialog,
  IconButton,
  Menu,
  MenuChoice,
  SearchInput,
} from "../../../shell/kit/index.ts";
import { useStore } from "../../../store.ts";
import { FilterColumn } from "./filter-column.tsx";
import { SORTS } from "./filters.ts";
import { previewSrc } from "./voice-facts.ts";
import { VoiceLibrary, type PreparedVoice } from "./voice-library.ts";
import { VoiceRow } from "./voice-row.tsx";

interface VoiceLibraryDialogProps {
  open: boolean;
  onClose: () => void;
  /** The id of the voice to mark as the current one. */
  value?: string;
  onValueChange: (voice: PreparedVoice) => void;
}

/** Picks a voice of the speech service. Its filters and list stay from one opening to the next. */
export function VoiceLibraryDialog({ open, onClose, value, onValueChange }: VoiceLibraryDialogProps) {
  const [library] = useState(() => new VoiceLibrary());
  const search = useRef<HTMLInputElement>(null);
  /** Who closes the dialog while a voice is being prepared has decided against it. */
  const isOpen = useRef(false);
  useEffect(() => {
    if (!open) return;
    isOpen.current = true;
    void library.browse();
    return () => {
      isOpen.current = false;
    };
  }, [open, library]);

  const onUse = async (voice: Voice) => {
    const prepared = await library.use(voice);
    if (!prepared || !isOpen.current) return;
    onClose();
    onValueChange(prepared);
  };
  return (
    <Dialog
      flush
      hideTitle
      open={open}
      onClose={onClose}
      width={980}
      height={680}
      focus={search}
      title="Choose a voice"
      description="Search the ElevenLabs voice library, play a sample, and choose a voice for this speaker."
    >
      <div className="flex h-full">
        <FilterColumn library={library} />
        <div className="flex min-w-0 flex-1 flex-col">
          <SearchBar library={library} field={search} />
          <AudioPlayerProvider>
            <VoiceList library={library} value={value} onUse={onUse} />
          </AudioPlayerProvider>
        </div>
      </div>
    </Dialog>
  );
}

const SCOPES = [
  ["library", "Explore"],
  ["mine", "My voices"],
] as const;

function SearchBar({ library, field }: { library: VoiceLibrary; field: RefObject<HTMLInputElement | null> }) {
  const { scope, typed, filters } = useStore(library);
  return (
    <div className="flex flex-col gap-3 px-5 pt-3.5">
      <div className="flex gap-1">
        {SCOPES.map(([id, label]) => (
          <Button key={id} variant="ghost" pressed={id === scope} onClick={() => library.setScope(id)}>
            {label}
          </Button>
        ))}
      </div>
      <div className="flex items-center gap-2">
        <SearchInput
          ref={field}
          type="text" // It has a button of its own for clearing.
          aria-label="Search voices"
          placeholder="Start typing to search…"
          value={typed}
          onChange={(event) => library.type(event.target.value)}
          className="flex-1"
        >
          {typed && (
            <IconButton
              size="sm"
              label="Clear search"
              icon={<X />}
              onClick={() => library.type("", { atOnce: true })}
              className="absolute right-1.5"
            />
          )}
        </SearchInput>
        {scope === "library" && (
          <Menu
            align="end"
            trigger={
              <IconButton variant="outline" label="Sort voices" icon={<ArrowUpDown />} className="size-9!" />
            }
          >
            <MenuChoice
              label="Sort"
              value={filters.sort!}
              options={SORTS.map(({ id, label }) => ({ value: id, label }))}
              onChange={(sort) => library.setFilters({ sort })}
            />
          </Menu>
        )}
      </div>
    </div>
  );
}

function VoiceList({
  library,
  value,
  onUse,
}: {
  library: VoiceLibrary;
  value?: string;
  onUse: (voice: Voice) => void;
}) {
  const { scope, filters, voices, total, next, loading, error, busy, lastUsed } = useStore(library);
  return (
    <>
      <p role="status" className="px-5 pt-3 pb-1.5 text-xs text-muted">
        {loading && voices.length === 0 ? "Searching…" : plural(total, "voice")}
      </p>
      <div className="flex min-h-0 flex-1 flex-col gap-2 overflow-y-auto px-3 pb-4">
        {!error && !loading && voices.length === 0 && (
          <p className="py-16 text-center text-muted">
            {scope === "mine" ? "None of your voices match these filters." : "No voices match these filters."}
          </p>
        )}
        <ul role="list" aria-label="Voices">
          {voices.map((voice) => (
            <VoiceRow
              key={voice.voiceId}
              voice={voice}
              sample={previewSrc(voice, filters.accent)}
              current={voice.voiceId === value || voice.voiceId === lastUsed}
              added={library.isAdded(voice)}
              busy={busy?.voiceId === voice.voiceId ? busy.action : undefined}
              onUse={() => onUse(voice)}
              onAdd={() => void library.add(voice)}
            />
          ))}
        </ul>
        {error && (
          // In the place of "Load more", where the person looks.
          <div ref={bringIntoView}>
            <Banner tone="danger" icon={<TriangleAlert />}>
              {error}
            </Banner>
          </div>
        )}
        {next && (
          <Button
            disabled={loading}
            busy={loading}
            onClick={() => void library.browse(next)}
            className="self-center"
          >
            Load more
          </Button>
        )}
      </div>
    </>
  );
}
