import { Plus } from "lucide-react";
import { useLayoutEffect, useState } from "react";
import { showPage } from "../../../page.tsx";
import { MenuItem, useToolbarDensity, ViewToolbar, type ToolbarAction } from "../index.ts";

export interface Toolbar {
  width: number;
  title: string;
  actions: Partial<ToolbarAction>[];
  /** Of a box among the controls, whose width the toolbar isn't told of. */
  controls: number | null;
}

declare global {
  interface Window {
    setToolbar(change: Partial<Toolbar>): void;
  }
}

function Page() {
  const [{ width, title, actions, controls }, setToolbar] = useState<Toolbar>({
    width: 900,
    title: "Media",
    actions: [{ label: "Import files" }, { label: "Build", priority: "primary" }],
    controls: 200,
  });
  useLayoutEffect(() => {
    window.setToolbar = (change) => setToolbar((toolbar) => ({ ...toolbar, ...change }));
  }, []);
  return (
    <div style={{ width }}>
      <ViewToolbar
        title={title}
        meta={controls && "12 scenes"}
        status={<Density />}
        controls={controls && <input aria-label="Search" id="controls" style={{ width: controls }} />}
        controlsMenu={controls && <MenuItem>Search…</MenuItem>}
        actions={actions.map((action) => ({
          id: action.label!,
          label: action.label!,
          icon: <Plus />,
          onSelect: () => {},
          ...action,
        }))}
      />
    </div>
  );
}

const Density = () => <output className="w-20">{useToolbarDensity()}</output>;

showPage(<Page />);
