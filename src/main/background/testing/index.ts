/**
 * For tests of the whole app that show footage with a background:
 *
 *   installTestNetworks(app.userData);
 *   await writeFigureFootage(path.join(root, "assets/video/me.mp4"), { seconds: 1 });
 *   …
 *   const frames = await lookAt(exported);   // where the figure is, and what is behind it
 */
export { lookAt, writeEmptyRoom, writeFigureFootage, type SeenFrame } from "./figure.ts";
export { installTestNetworks } from "./networks.ts";
