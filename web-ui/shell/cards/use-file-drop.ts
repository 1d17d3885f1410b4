import { type DragEvent as ReactDragEvent, useEffect, useState } from "react";

/**
 * Returns the handlers for an element that accepts dropped files, and whether files are being dragged over it. The
 * browser handles everything else that is dragged.
 */
export function useFileDrop(onFiles: (files: readonly File[]) => void) {
  // A count, because the pointer also enters and leaves every child element.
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

/**
 * Ignores files that are dropped outside of a drop area. Otherwise the browser would open them, and the user would lose
 * their text.
 */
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
