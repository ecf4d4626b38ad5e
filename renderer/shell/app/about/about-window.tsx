import { useEffect } from "react";
import { api } from "../../../api.ts";
import { AboutView } from "./about-view.tsx";

export function AboutWindow() {
  useEffect(() => {
    document.title = "About Ostrel";
    const onKeyDown = (event: KeyboardEvent) => event.key === "Escape" && void api.app.closeWindow();
    addEventListener("keydown", onKeyDown);
    return () => removeEventListener("keydown", onKeyDown);
  }, []);
  return <AboutView />;
}
