import { Images, Upload } from "lucide-react";
import { useState } from "react";
import { fileName, type AssetEntry } from "../../../../src/shared/workspace/files.ts";
import { api } from "../../../api.ts";
import { Button, Popover, Spinner } from "../../../shell/kit/index.ts";
import { ErrorText, Hint, useAttempt, type PanelProps } from "./parts.tsx";
import { PictureChoice, Thumbnail } from "./thumbnail.tsx";

/** The background picture and where it came from; a replacement can also be chosen here. */
export function PictureRow({ effect, onChange }: Pick<PanelProps, "effect" | "onChange">) {
  const { mode, image, generation } = effect;
  const { error, attempt } = useAttempt();
  const choose = (path: string) =>
    onChange(({ generation: _replaced, ...draft }) => ({ ...draft, image: path }));
  const upload = async () => {
    const path = await api.background.pickImage();
    if (path) choose(path);
  };
  const origin = generation ? "Made with AI" : "From your files";
  const advice = mode === "enhance" ? "Make one with AI below." : "Choose one, or make one with AI below.";
  return (
    <>
      <div className="mt-1 flex items-center gap-3">
        <Thumbnail path={image} className="w-24" />
        <div className="min-w-0">
          <p className="truncate text-xs font-medium">{image ? fileName(image) : "No picture yet"}</p>
          <Hint>{image ? origin : advice}</Hint>
        </div>
      </div>
      {mode === "replace" && (
        <>
          <div className="grid grid-cols-2 gap-1.5">
            <LibraryPicker onPick={choose} />
            <Button size="sm" icon={<Upload />} onClick={() => attempt(upload)}>
              Upload…
            </Button>
          </div>
          <ErrorText>{error}</ErrorText>
        </>
      )}
    </>
  );
}

/** The workspace's photos: backgrounds first, and the newest first among each. */
function offeredPictures(assets: AssetEntry[]): AssetEntry[] {
  const rank = ({ path }: AssetEntry) => Number(path.includes("/backgrounds/"));
  return assets
    .filter(({ assetKind, path }) => assetKind === "image" && /\.(png|jpe?g|webp|avif|hei[cf])$/i.test(path))
    .sort((a, b) => rank(b) - rank(a) || b.updatedAt.localeCompare(a.updatedAt));
}

function LibraryPicker({ onPick }: { onPick: (path: string) => void }) {
  const [open, setOpen] = useState(false);
  const [pictures, setPictures] = useState<AssetEntry[] | null>(null);
  const onOpenChange = (opens: boolean) => {
    setOpen(opens);
    if (opens)
      api.files
        .assets()
        .then(offeredPictures)
        .then(setPictures, () => {});
  };
  const pick = (path: string) => {
    onPick(path);
    setOpen(false);
  };
  return (
    <Popover
      label="Pictures in this workspace"
      width={340}
      flush
      open={open}
      onOpenChange={onOpenChange}
      trigger={
        <Button size="sm" icon={<Images />}>
          From media…
        </Button>
      }
    >
      {pictures?.length ? (
        <div
          // The dialog's scroll lock would refuse the wheel here, since a popover lies outside the dialog's element.
          onWheel={(event) => event.stopPropagation()}
          className="grid max-h-80 grid-cols-3 gap-2 overflow-y-auto p-3"
        >
          {pictures.map(({ path, name }) => (
            <PictureChoice key={path} path={path} name={name} onChoose={() => pick(path)} />
          ))}
        </div>
      ) : (
        <div className="flex justify-center p-6 text-center text-xs text-muted">
          {pictures ? "No pictures in this workspace yet. Upload one, or make one with AI." : <Spinner />}
        </div>
      )}
    </Popover>
  );
}
