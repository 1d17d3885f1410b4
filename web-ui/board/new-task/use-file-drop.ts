import { type DragEvent, useState } from "react";

/** Takes files that are dropped on an element. Text that is dragged stays the browser's. */
export function useFileDrop(onFiles: (files: readonly File[]) => void, onNothing?: () => void) {
  // The pointer enters and leaves every element inside.
  const [depth, setDepth] = useState(0);
  const count = (step: number) => (event: DragEvent) => {
    if (holdsFiles(event)) setDepth((now) => Math.max(0, now + step));
  };
  return {
    isOver: depth > 0,
    handlers: {
      onDragEnter: count(1),
      onDragLeave: count(-1),
      onDragOver: (event: DragEvent) => {
        if (holdsFiles(event)) event.preventDefault();
      },
      onDrop: (event: DragEvent) => {
        setDepth(0);
        const files = Array.from(event.dataTransfer.files);
        if (files.length === 0 && event.dataTransfer.types.includes("text/plain")) return;
        event.preventDefault();
        if (files.length > 0) onFiles(files);
        else onNothing?.();
      },
    },
  };
}

function holdsFiles({ dataTransfer }: DragEvent): boolean {
  return dataTransfer.types.includes("Files");
}
