/*
 * Shows a document's text in a scrolling box, with the passage behind the focused reference marked
 * and scrolled into view. The text is prepared first, then searched for the reference, and the
 * range found is mapped onto the stretches that are drawn. The focus comes as a kept state that
 * the pane subscribes to itself, so a new reference renders this memoized pane without rendering
 * its parent.
 */
import { memo, useLayoutEffect, useMemo, useRef } from "react";
import { findSectionReference } from "../../../common/scope/section-reference.js";
import { classNames } from "../../kit/class-names.js";
import { type KeptState, useKeptState } from "../kept-state.js";
import { narrowColumns, stretchesOf } from "./document-columns.js";

export interface FocusedReference {
  reference: string | null;
}

interface ScopeDocumentPaneProps {
  fileName: string;
  text: string;
  /** The reference that the user is looking at. */
  focus: KeptState<FocusedReference>;
}

/** Shows the document next to its checklist, and marks the section that the user is looking at. */
export const ScopeDocumentPane = memo(({ fileName, text: whole, focus }: ScopeDocumentPaneProps) => {
  const reference = useKeptState(focus, (state) => state.reference);
  const isPdf = /\.pdf$/i.test(fileName);
  // The search and the stretches below both use this prepared text, not the whole one, because
  // their offsets must count in the same string.
  const text = useMemo(() => (isPdf ? narrowColumns(whole) : whole), [whole, isPdf]);
  const range = useMemo(() => (reference ? findSectionReference(text, reference) : null), [text, reference]);
  const stretches = useMemo(
    () => (isPdf ? stretchesOf(text) : [{ start: 0, text, isTable: false }]),
    [text, isPdf],
  );
  const box = useRef<HTMLElement>(null);
  const mark = useRef<HTMLElement>(null);
  // Runs before the browser paints, and only when the range changes, so other renders leave the
  // user's own scrolling alone. The mark ends up a third of the way down: with the box's top at
  // 100, its height at 600 and the mark at 700, the distance is 600 and the box scrolls on by 400,
  // which leaves the mark 200 below the top.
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
        className={classNames(
          "focus-inset max-h-[75vh] overflow-auto rounded-card border border-hairline bg-surface-1 p-4 text-muted whitespace-pre-wrap wrap-anywhere",
          isPdf && "font-mono text-label",
        )}
      >
        {stretches.map(({ start, text: stretch, isTable }) => {
          // The range counts from the start of the text, but slices count from the start of the
          // stretch. For a stretch that starts at 100, a range from 120 to 130 becomes 20 to 30.
          const from = range ? range.start - start : -1;
          const to = range ? range.end - start : -1;
          // The stretch in which the range begins gets the mark. If the range runs past its end,
          // slice cuts the mark off there.
          const isMarked = from >= 0 && from < stretch.length;
          return (
            <span key={start} className={isTable ? "whitespace-pre" : undefined}>
              {isMarked ? (
                <>
                  {stretch.slice(0, from)}
                  <mark ref={mark} className="rounded-control bg-accent-soft text-ink">
                    {stretch.slice(from, to)}
                  </mark>
                  {stretch.slice(to)}
                </>
              ) : (
                stretch
              )}
            </span>
          );
        })}
      </section>
    </section>
  );
});
