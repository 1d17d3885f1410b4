/** Something on the page that the user may not have saved yet. */
interface OpenWork {
  /** Whether something would be lost if the page closed. The browser then asks the user first. */
  isAtRisk?(): boolean;
  /** Called when the page closes. It may still send or store something, but gets no response. */
  leave?(): void;
}

const works = new Set<OpenWork>();

/** Registers work that may still be unsaved when the page closes. Returns the function that removes it. */
export function watchPageEnd(work: OpenWork): () => void {
  works.add(work);
  return () => {
    works.delete(work);
  };
}

if (typeof window !== "undefined") {
  window.addEventListener("beforeunload", (event) => {
    if ([...works].some((work) => work.isAtRisk?.())) event.preventDefault();
  });
  window.addEventListener("pagehide", () => {
    for (const work of works) work.leave?.();
  });
}
