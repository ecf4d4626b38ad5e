import type { ComponentPresence, StudioPresence } from "../../src/shared/assistant/chat.ts";

// What the person looks at. Each chat request takes it along.
let studio: StudioPresence | null = null;
let component: ComponentPresence | null = null;

/** From the Video tab, and null when it goes away. */
export const setStudioPresence = (presence: StudioPresence | null) => void (studio = presence);
export const getStudioPresence = () => studio;

/** From the Components tab, and null while no component is open in it. */
export const setComponentPresence = (presence: ComponentPresence | null) => void (component = presence);
export const getComponentPresence = () => component;
