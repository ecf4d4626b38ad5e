import { useEffect, useState } from "react";
import { readBackground } from "../../../src/shared/background.ts";
import { api } from "../../api.ts";
import { showPage } from "../../page.tsx";
import { isTyping } from "../../shell/kit/index.ts";
import { WorkspaceProvider } from "../../shell/workspace/index.ts";
import { workspace } from "../../testing/fixtures.ts";
import { BackgroundEditor } from "./index.ts";

declare global {
  interface Window {
    /** The keys that a screen behind the editor would have taken as shortcuts. */
    shortcuts: string[];
  }
}
window.shortcuts = [];

const SRC = "assets/video/me.mp4";

/** The editor of a footage file, on the effect whose JSON stands behind the address's "#". */
function Page() {
  const [open, setOpen] = useState(false);
  useEffect(() => {
    const listen = (event: KeyboardEvent) => isTyping(event) || window.shortcuts.push(event.key);
    addEventListener("keydown", listen);
    return () => removeEventListener("keydown", listen);
  }, []);
  return (
    <WorkspaceProvider info={workspace()}>
      <button onClick={() => setOpen(true)}>Open</button>
      <BackgroundEditor
        open={open}
        onOpenChange={setOpen}
        slug="trip"
        src={SRC}
        title="Me"
        initial={readBackground(JSON.parse(decodeURIComponent(location.hash.slice(1))))}
        scope="file"
        onApply={(effect) => api.background.setForFile("trip", SRC, effect)}
      />
    </WorkspaceProvider>
  );
}

showPage(<Page />);
