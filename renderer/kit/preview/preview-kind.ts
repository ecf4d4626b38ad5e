export type PreviewKind = "component" | "video" | "audio" | "image";

const KINDS: Record<PreviewKind, RegExp> = {
  component: /\.(tsx|jsx)$/i,
  video: /\.(mp4|mov|webm|mkv|m4v)$/i,
  audio: /\.(mp3|wav|m4a|aac|ogg|flac)$/i,
  image: /\.(png|jpe?g|webp|gif|svg|avif|heic|heif)$/i,
};

/** Whether and how a file can be previewed, by its name. */
export const previewKindFor = (path: string): PreviewKind | undefined =>
  (Object.keys(KINDS) as PreviewKind[]).find((kind) => KINDS[kind].test(path));
