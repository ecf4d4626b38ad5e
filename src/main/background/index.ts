/**
 * Footage with another background. Nothing composites it yet, so there is never a finished one, and pages play
 * the footage as it was filmed.
 */
import type { ResolvedBackground } from "../../shared/background.ts";
import type { BackgroundStatus } from "../../shared/media/background-jobs.ts";

/** Whose footage it is. */
export interface BackgroundOwner {
  root: string;
  workspaceId: string;
}

/** Hears how far every composite has come, of whichever workspace. Answers the function that ends it. */
export const onBackgroundStatus = (_listener: (status: BackgroundStatus) => void): (() => void) => ignore;

/** The finished composite's file, when there is one. */
export const readyComposite = (_root: string, _src: string, _effect: ResolvedBackground): string | null =>
  null;

/** Has a composite made that isn't there yet, without waiting for it. */
export const requestComposite = (_owner: BackgroundOwner, _src: string, _effect: ResolvedBackground): void =>
  undefined;

/** Waits for the composite's file. Null while nothing composites: the footage is then exported as it was filmed. */
export const ensureComposite = async (
  _owner: BackgroundOwner,
  _src: string,
  _effect: ResolvedBackground,
  _onStatus: (status: BackgroundStatus) => void,
): Promise<string | null> => null;

/** Rises whenever a whole composite is finished. */
export const compositeGeneration = (): number => 0;

/** Answers what the hidden matting page asks for; undefined for any other path. */
export const handleMattingIo = async (_request: Request, _path: string): Promise<Response | undefined> =>
  undefined;

const ignore = (): void => undefined;
