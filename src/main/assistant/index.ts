/** The assistant: its plans, and the review of what it or another program has changed. */
export { cancelPlanByUser } from "./plans.ts";
export { assistantHooks } from "./hooks.ts";
export {
  keepReview,
  listReviews,
  resolveHunk,
  reviewDiff,
  reviewOrigin,
  undoReview,
} from "./reviews/reviews.ts";
