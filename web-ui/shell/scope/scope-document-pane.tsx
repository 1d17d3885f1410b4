import { memo, useLayoutEffect, useMemo, useRef } from "react";
import { findSectionReference } from "../../../common/scope/section-reference.js";
import { type KeptState, useKeptState } from "../kept-state.js";

export interface FocusedReference {
  reference: string | null;
}

interface ScopeDocumentPaneProps {
  text: string;
  /** Which reference the person looks at. */
  focus: KeptState<FocusedReference>;
}

/** The document beside its checklist, with the place marked that is looked at. */
export const ScopeDocumentPane = memo(({ text, focus }: ScopeDocumentPaneProps) => {
  const reference = useKeptState(focus, (state) => state.reference);
  const range = useMemo(() => (reference ? findSectionReference(text, reference) : null), [text, reference]);
  const box = useRef<HTMLElement>(null);
  const mark = useRef<HTMLElement>(null);
  useLayoutEffect(() => {
    if (!range || !box.current || !mark.current) return;
    const distance = mark.current.getBoundingClientRect().top - box.current.getBoundingClientRect().top;
    box.current.scrollTop += distance - box.current.clientHeight / 3;
  }, [range]);
  return (
    <section aria-label="Document text" className="flex min-w-0 flex-col gap-2">
      <h3 className="font-semibold">Document text</h3>
      {reference && !range && (
        <p className="text-label text-muted wrap-anywhere">The document text does not contain {reference}.</p>
      )}
      <section
        ref={box}
        aria-label="Text of the document"
        // biome-ignore lint/a11y/noNoninteractiveTabindex: it scrolls by keys.
        tabIndex={0}
        className="focus-inset max-h-[75vh] overflow-y-auto rounded-card border border-hairline bg-surface-1 p-4 text-muted whitespace-pre-wrap wrap-anywhere"
      >
        {range ? (
          <>
            {text.slice(0, range.start)}
            <mark ref={mark} className="rounded-control bg-accent-soft text-ink">
              {text.slice(range.start, range.end)}
            </mark>
            {text.slice(range.end)}
          </>
        ) : (
          text
        )}
      </section>
    </section>
  );
});
