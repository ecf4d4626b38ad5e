import { useEffect, useRef, useState, type DragEvent } from "react";
import { parseReference, type ChatReference } from "../../src/shared/assistant/attachments.ts";

const REFERENCE_MIME = "application/x-ostrel-reference";

/** Lets a drag carry a mention. Text that the source has set before stays: it may reorder a list by it. */
export function startReferenceDrag({ dataTransfer }: DragEvent, reference: ChatReference): void {
  dataTransfer.setData(REFERENCE_MIME, JSON.stringify(reference));
  if (!dataTransfer.getData("text/plain")) dataTransfer.setData("text/plain", reference.label);
  dataTransfer.effectAllowed = "copyMove";
}

/** Makes an element something that can be dragged into the chat, and mentioned there. */
export const referenceDragProps = (reference: ChatReference) => ({
  draggable: true,
  onDragStart: (event: DragEvent) => startReferenceDrag(event, reference),
});

/**
 * Whether a drag that `matches` is over an area. It enters the next element before it leaves the last one, so it has
 * left the area with the element that it entered last. Counting the two wouldn't do: an element that goes away under
 * the pointer is never left.
 */
function useDragOver(matches: (event: DragEvent) => boolean) {
  const [dragging, setDragging] = useState(false);
  const entered = useRef<EventTarget>(null);
  const end = () => setDragging(false);
  // The page hears nothing of a drag that ends over an element that has just gone. But no pointer moves during one.
  useEffect(() => {
    if (!dragging) return;
    addEventListener("pointermove", end);
    return () => removeEventListener("pointermove", end);
  }, [dragging]);
  return {
    dragging,
    enter(event: DragEvent) {
      if (!matches(event)) return;
      entered.current = event.target;
      setDragging(true);
    },
    leave: (event: DragEvent) => matches(event) && event.target === entered.current && end(),
    end,
  };
}

const carriesReference = ({ dataTransfer }: DragEvent) => dataTransfer.types.includes(REFERENCE_MIME);

/** Takes mentions that are dragged onto an area. */
export function useReferenceDrop(onReference: (reference: ChatReference) => void) {
  const { dragging, enter, leave, end } = useDragOver(carriesReference);
  const dropProps = {
    onDragEnter: enter,
    onDragLeave: leave,
    onDragOver: (event: DragEvent) => {
      if (!carriesReference(event)) return;
      event.preventDefault();
      event.dataTransfer.dropEffect = "copy";
    },
    onDrop: (event: DragEvent) => {
      if (!carriesReference(event)) return;
      event.preventDefault();
      end();
      const reference = parseReference(event.dataTransfer.getData(REFERENCE_MIME));
      if (reference) onReference(reference);
    },
  };
  return { dragging, dropProps };
}

const carriesFiles = ({ dataTransfer }: DragEvent) => dataTransfer.types.includes("Files");

interface FileDropOptions {
  onFiles: (files: File[]) => void;
  disabled?: boolean;
}

/**
 * Takes files that are dragged in from outside, and leaves every other drag alone. The handlers see a drop before
 * anything inside does, such as a text editor.
 */
export function useFileDrop({ onFiles, disabled = false }: FileDropOptions) {
  const { dragging, enter, leave, end } = useDragOver(carriesFiles);
  if (disabled) {
    if (dragging) end();
    return { dragging: false, dropProps: {} };
  }
  const dropProps = {
    onDragEnterCapture: enter,
    onDragLeaveCapture: leave,
    onDragOverCapture: (event: DragEvent) => {
      if (!carriesFiles(event)) return;
      event.preventDefault();
      event.stopPropagation(); // a text editor would show a cursor where nothing is inserted
      event.dataTransfer.dropEffect = "copy";
    },
    onDropCapture: (event: DragEvent) => {
      if (!carriesFiles(event)) return;
      event.preventDefault();
      event.stopPropagation();
      end();
      onFiles([...event.dataTransfer.files]);
    },
  };
  return { dragging, dropProps };
}
