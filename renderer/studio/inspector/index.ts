/** The panel beside the stage for the selected clip, and the sections that property panels are made of. */
export { Inspector } from "./inspector.tsx";
export { InspectorRow, InspectorSection, SectionNote } from "./section.tsx";
