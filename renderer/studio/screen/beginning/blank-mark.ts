import { recallText, rememberText } from "../../../local-storage.ts";

const keyOf = (root: string, slug: string) => `qx:video-blank:${root}:${slug}`;

/** Whether the person chose to start this video with an empty timeline. */
export const isVideoBlank = (root: string, slug: string) => recallText(keyOf(root, slug)) === "1";
export const markVideoBlank = (root: string, slug: string) => rememberText(keyOf(root, slug), "1");
