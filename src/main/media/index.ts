/** Generated pictures, clips and sounds, and the editing and analysis of media files. */
export { modelImage, type ModelImage } from "./images/model-image.ts";
