import { toastError } from "../../shell/kit/index.ts";
import { useWorkspace } from "../../shell/workspace/index.ts";

/**
 * Returns a function that awaits a keep or undo and resolves with whether it succeeded. A failure is shown, and
 * the reviews are read again: an action on several files may have stopped half way.
 */
export function useReviewAction() {
  const { reloadReviews } = useWorkspace();
  return async (action: Promise<unknown>): Promise<boolean> => {
    try {
      await action;
      return true;
    } catch (error) {
      toastError(error);
      reloadReviews();
      return false;
    }
  };
}
