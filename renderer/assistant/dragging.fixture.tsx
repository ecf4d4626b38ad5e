import { useState } from "react";
import { showPage } from "../page.tsx";
import { referenceDragProps, useFileDrop } from "./index.ts";

function Page() {
  const [dropped, setDropped] = useState<string[]>([]);
  const { dragging, dropProps } = useFileDrop({
    onFiles: (files) => setDropped([...dropped, ...files.map(({ name }) => name)]),
  });
  return (
    <main>
      <div {...referenceDragProps({ kind: "scene", id: "s1", label: "Scene 01" })}>Scene</div>
      <section aria-label="Area" {...dropProps}>
        <p onDrop={() => setDropped(["the text inside"])}>Inside</p>
        <output>{dragging ? "Drop here" : dropped.join()}</output>
      </section>
    </main>
  );
}

showPage(<Page />);
