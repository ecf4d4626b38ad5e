/** The panel beside the stage for the selected clip. */
export { Inspector } from "./inspector.tsx";
