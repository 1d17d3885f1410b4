import { type DragEvent as ReactDragEvent, useEffect, useState } from "react";

/** Takes files that are dropped on an element. Whatever else is dragged over it stays the browser's business. */
export function useFileDrop(onFiles: (files: readonly File[]) => void) {
  // The pointer enters and leaves every element inside.
  const [depth, setDepth] = useState(0);
  const withFiles = (handle: (event: ReactDragEvent) => void) => (event: ReactDragEvent) => {
    if (event.dataTransfer.types.includes("Files")) handle(event);
  };
  return {
    isOver: depth > 0,
    handlers: {
      onDragEnter: withFiles(() => setDepth((now) => now + 1)),
      onDragLeave: withFiles(() => setDepth((now) => Math.max(0, now - 1))),
      onDragOver: withFiles((event) => event.preventDefault()),
      onDrop: withFiles((event) => {
        event.preventDefault();
        setDepth(0);
        onFiles(Array.from(event.dataTransfer.files));
      }),
    },
  };
}

/** A file dropped beside its place would take the page away, and the text with it. */
export function useStrayDropGuard(): void {
  useEffect(() => {
    const ignore = (event: DragEvent) => {
      if (event.defaultPrevented || !event.dataTransfer?.types.includes("Files")) return;
      event.preventDefault();
      event.dataTransfer.dropEffect = "none";
    };
    window.addEventListener("dragover", ignore);
    window.addEventListener("drop", ignore);
    return () => {
      window.removeEventListener("dragover", ignore);
      window.removeEventListener("drop", ignore);
    };
  }, []);
}
