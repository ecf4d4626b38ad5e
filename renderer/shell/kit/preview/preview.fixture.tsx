import { useState } from "react";
import { showPage } from "../../../page.tsx";
import { Button, PreviewDialog, previewKindFor, type PreviewRequest } from "../index.ts";

const FILES = [
  "assets/tone.wav",
  "assets/clip.webm",
  "assets/still.png",
  "assets/broken.mov",
  "assets/broken.mp3",
];

function Page() {
  const [preview, setPreview] = useState<PreviewRequest | null>(null);
  return (
    <main className="p-10">
      {FILES.map((path) => (
        <Button key={path} onClick={() => setPreview({ title: path, path, kind: previewKindFor(path)! })}>
          {path}
        </Button>
      ))}
      <PreviewDialog preview={preview} onClose={() => setPreview(null)} />
    </main>
  );
}

showPage(<Page />);
