/**
 * The transform that scales the preview's frame, for what it holds now.
 *
 * Without a graphics card the engine takes the blur of a backdrop filter from the wrong place when the frame is
 * scaled. A trace of perspective makes it draw the frame at full size and shrink the result: small print gets
 * coarser, but layout and measuring stay as they are, which they wouldn't with `zoom`.
 */
export function frameTransform(frame: Element, scale: number): string {
  if (!namesBackdropFilter(frame) || hasGraphicsCard()) return `scale(${scale})`;
  return `matrix3d(${scale},0,0,1e-9, 0,${scale},0,0, 0,0,1,0, 0,0,0,1)`;
}

/** Asked for every frame of a playing preview, so it computes no styles. */
const namesBackdropFilter = (frame: Element): boolean =>
  frame.querySelector('[style*="backdrop-filter"]') !== null ||
  document
    .querySelectorAll("style")
    .values()
    .some(({ textContent }) => textContent.includes("backdrop-filter"));

let isAccelerated: boolean | undefined;

function hasGraphicsCard(): boolean {
  if (isAccelerated === undefined) {
    const context = new OffscreenCanvas(1, 1).getContext("webgl");
    const names = context?.getExtension("WEBGL_debug_renderer_info");
    const renderer: string = names ? context!.getParameter(names.UNMASKED_RENDERER_WEBGL) : "software";
    isAccelerated = !/software|swiftshader|llvmpipe|basic render/i.test(renderer);
  }
  return isAccelerated;
}
