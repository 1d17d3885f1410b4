/** Something on the page that its user may not have saved yet. */
interface OpenWork {
  /** Whether some of it would be gone for good with the page. The browser then asks first. */
  isAtRisk?(): boolean;
  /** The page goes now: what is sent or stored here gets no answer any more. */
  leave?(): void;
}

const works = new Set<OpenWork>();

/** Returns the function that ends it. */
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
