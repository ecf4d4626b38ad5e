import { useState, type DragEvent } from "react";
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

const carriesReference = ({ dataTransfer }: DragEvent) => dataTransfer.types.includes(REFERENCE_MIME);

/** Takes mentions that are dragged onto an area. It counts as `useFileDrop` does, and apart from it. */
export function useReferenceDrop(onReference: (reference: ChatReference) => void) {
  const [depth, setDepth] = useState(0);
  const dropProps = {
    onDragEnter: (event: DragEvent) => carriesReference(event) && setDepth((now) => now + 1),
    onDragLeave: (event: DragEvent) => carriesReference(event) && setDepth((now) => Math.max(0, now - 1)),
    onDragOver: (event: DragEvent) => {
      if (!carriesReference(event)) return;
      event.preventDefault();
      event.dataTransfer.dropEffect = "copy";
    },
    onDrop: (event: DragEvent) => {
      if (!carriesReference(event)) return;
      event.preventDefault();
      setDepth(0);
      const reference = parseReference(event.dataTransfer.getData(REFERENCE_MIME));
      if (reference) onReference(reference);
    },
  };
  return { dragging: depth > 0, dropProps };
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
  /** Elements that the drag has entered and not left: it enters the next one before it leaves the last. */
  const [depth, setDepth] = useState(0);
  if (disabled) {
    if (depth > 0) setDepth(0);
    return { dragging: false, dropProps: {} };
  }
  const dropProps = {
    onDragEnterCapture: (event: DragEvent) => carriesFiles(event) && setDepth((now) => now + 1),
    onDragLeaveCapture: (event: DragEvent) => carriesFiles(event) && setDepth((now) => Math.max(0, now - 1)),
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
      setDepth(0);
      onFiles([...event.dataTransfer.files]);
    },
  };
  return { dragging: depth > 0, dropProps };
}
