import { EditorView } from "@codemirror/view";
import { type RefObject, useLayoutEffect, useRef, useState } from "react";
import { type InlineDiff, showInline } from "../../shell/diff/inline-diff.js";
import type { ComparedText } from "../../shell/diff/patch-files.js";
import { scrollerAround } from "../../shell/diff/scroller-around.js";
import { detectLanguage } from "../../shell/editor/languages.js";
import { useLanguageSupport } from "../../shell/editor/use-language-support.js";

const LINE_REM = 1.125;
/** Files are drawn once they are this close to the visible area. */
const NEAR_PX = 800;

/** The text is smaller than in an editor, and the view is as high as its lines, because the panel around it scrolls. */
const panelLook = EditorView.theme({
  "&": { height: "auto", fontSize: "0.75rem" },
  ".cm-scroller": { lineHeight: `${LINE_REM}rem`, overflow: "visible" },
  ".cm-content": { padding: "0 0 0.5rem" },
  ".cm-lineNumbers .cm-gutterElement": { minWidth: "1.75rem", padding: "0 0.25rem 0 0.375rem" },
  ".cm-leftOut": {
    padding: "0.25rem 0 0.25rem calc(6px + 2ch)",
    font: "0.75rem/1rem var(--font-sans)",
    color: "var(--text-color-faint)",
  },
});

interface FileLinesProps {
  path: string;
  text: ComparedText;
}

/**
 * Shows the changed lines of a file. They are drawn only when they are nearly visible, because drawing all files at
 * once would freeze the page.
 */
export function FileLines({ path, text }: FileLinesProps) {
  const frame = useRef<HTMLDivElement>(null);
  const isNear = useIsNear(frame);
  const rows = text.after.length + text.changes.reduce((sum, { fromA, toA }) => sum + toA - fromA, 0);
  return (
    <div ref={frame} style={isNear ? undefined : { height: `${rows * LINE_REM}rem` }}>
      {isNear && <DrawnLines path={path} text={text} />}
    </div>
  );
}

function DrawnLines({ path, text }: FileLinesProps) {
  const frame = useRef<HTMLDivElement>(null);
  const diff = useRef<InlineDiff>(null);
  const language = useLanguageSupport(detectLanguage(path, text.after.join("\n")).name);
  const first = useRef({ text, language });

  useLayoutEffect(() => {
    if (!frame.current) return;
    const shown = showInline({
      ...first.current,
      parent: frame.current,
      marksWords: false,
      extensions: [
        panelLook,
        // Only the panel as a whole takes the keyboard focus, so a file must not be announced as a text field.
        EditorView.contentAttributes.of({ role: "group", "aria-label": `Changes to ${path}` }),
      ],
    });
    diff.current = shown;
    return () => shown.view.destroy();
  }, [path]);

  useLayoutEffect(() => {
    if (first.current.text === text && first.current.language === language) return;
    first.current = { text, language };
    diff.current?.show(text, language);
  }, [text, language]);
  return <div ref={frame} />;
}

/**
 * Whether an element is or was near the visible area. If it is near from the start, this is already true for the first
 * paint.
 */
function useIsNear(frame: RefObject<HTMLElement | null>): boolean {
  const [isNear, setNear] = useState(false);
  useLayoutEffect(() => {
    const element = frame.current;
    const root = element && scrollerAround(element);
    if (isNear || !element || !root) return;
    const [own, sight] = [element.getBoundingClientRect(), root.getBoundingClientRect()];
    if (own.top < sight.bottom + NEAR_PX && own.bottom > sight.top - NEAR_PX) return setNear(true);
    const observer = new IntersectionObserver(
      (entries) => entries.some(({ isIntersecting }) => isIntersecting) && setNear(true),
      { root, rootMargin: `${NEAR_PX}px` },
    );
    observer.observe(element);
    return () => observer.disconnect();
  }, [frame, isNear]);
  return isNear;
}
