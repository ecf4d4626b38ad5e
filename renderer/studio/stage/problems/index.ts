/** What is wrong with a video or its components, and what can be done about it. */
export { problemText } from "./describe.ts";
export { askAssistantToFix, askAssistantToFixComponent, askAssistantToFixHang } from "./fix-requests.ts";
export { missingComponentDiagnostics, withMissingComponents } from "./missing-components.ts";
export { ProblemMenu } from "./problem-menu.tsx";
export { ProblemsPanel } from "./problems-panel.tsx";
