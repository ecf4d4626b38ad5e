import { errorText } from "../../src/shared/base/errors.ts";
import type { Routes, SignedInVisit } from "../routes.ts";
import type { Answer } from "../server.ts";
import { emptyLists, endProcedures, followRoutine } from "../assistant/routine.ts";
import { makeClip } from "./clips.ts";
import { drawPicture, paint, revisePrompt, sizeOf } from "./pictures.ts";
import { badRequest, eventStream, readLanguageRequest, type LanguageRequest } from "./wire.ts";

/** Answers one kind of request to a language model, and returns undefined for all others. */
export type LanguageResponder = (asked: LanguageRequest) => Answer | undefined | Promise<Answer | undefined>;

/** Asked in this order. */
const RESPONDERS: readonly LanguageResponder[] = [
  paint,
  revisePrompt,
  followRoutine,
  endProcedures,
  emptyLists,
];

export const gateway: Routes<SignedInVisit> = {
  async "POST /api/v1/gateway/language-model"({ request }) {
    const asked = await readLanguageRequest(request);
    for (const respond of RESPONDERS) {
      const answer = await respond(asked);
      if (answer) return answer;
    }
    return badRequest("The local service has no answer to this request.");
  },

  async "POST /api/v1/gateway/image-model"({ request }) {
    const { prompt = "", size, aspectRatio } = await request.json();
    const picture = await drawPicture(prompt, sizeOf(size ?? aspectRatio));
    return Response.json({ images: [picture.toString("base64")] });
  },

  async "POST /api/v1/gateway/video-model"({ request }) {
    const seconds = Number(request.headers.get("x-qx-video-seconds"));
    if (!(seconds > 0)) return badRequest("The request doesn't say how long the clip is.");
    try {
      const data = (await makeClip(await request.json(), seconds)).toString("base64");
      return eventStream({ type: "result", videos: [{ type: "base64", data, mediaType: "video/mp4" }] });
    } catch (error) {
      const refusal = { message: errorText(error), errorType: "invalid_request_error", statusCode: 400 };
      return eventStream({ type: "error", ...refusal, param: null });
    }
  },
};
