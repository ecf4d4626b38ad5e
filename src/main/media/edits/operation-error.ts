import { errorText } from "../../../shared/base/errors.ts";

/** Says why an edit or an analysis is refused, in a sentence for the user or the model. */
export class OperationError extends Error {}

/** Whatever was thrown, as a tool's result. */
export const failure = (error: unknown): { error: string } => ({ error: errorText(error) });
