import { EditorView } from "@codemirror/view";
import { useLayoutEffect, useRef } from "react";
import { type InlineDiff, showInline } from "../../shell/diff/inline-diff.js";
import type { ComparedText } from "../../shell/diff/patch-files.js";
import { detectLanguage } from "../../shell/editor/languages.js";
import { useLanguageSupport } from "../../shell/editor/use-language-support.js";

/** Smaller than in an editor, and as high as its lines: the panel around it scrolls. */
const panelLook = EditorView.theme({
  "&": { height: "auto", fontSize: "0.75rem" },
  ".cm-scroller": { lineHeight: "1.125rem", overflow: "visible" },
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

export function FileLines({ path, text }: FileLinesProps) {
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
        // The panel is one stop for the keyboard, and not each of its files.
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
