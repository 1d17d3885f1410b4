import type { LanguageSupport } from "@codemirror/language";
import { MergeView } from "@codemirror/merge";
import { type Extension, Text } from "@codemirror/state";
import { EditorView, lineNumbers } from "@codemirror/view";
import { useEffect, useRef, useState } from "react";
import { focusDiffConfig } from "../../shell/diff/merge-diff.js";
import { readOnlyExtensions } from "../../shell/editor/editing-aids.js";
import { languageByName } from "../../shell/editor/languages.js";
import { focusEditorTheme } from "../../shell/editor/theme.js";

export const COLLAPSED = { margin: 3, minSize: 6 };

interface CompareViewProps {
  /** The left text. */
  original: string;
  modified: string;
  language: string | null;
}

/** Two texts side by side. */
export function CompareView({ original, modified, language }: CompareViewProps) {
  const frame = useRef<HTMLDivElement>(null);
  const support = useLanguageSupport(language);
  useEffect(() => {
    if (!frame.current) return;
    const extensions: Extension = [
      readOnlyExtensions(true),
      lineNumbers(),
      EditorView.lineWrapping,
      focusEditorTheme,
      support ?? [],
    ];
    const view = new MergeView({
      parent: frame.current,
      a: { doc: Text.of(original.split("\n")), extensions },
      b: { doc: Text.of(modified.split("\n")), extensions },
      collapseUnchanged: COLLAPSED,
      gutter: true,
      diffConfig: focusDiffConfig,
    });
    return () => view.destroy();
  }, [original, modified, support]);
  return <div ref={frame} className="focus-diff min-h-0 flex-1 overflow-hidden *:h-full" />;
}

/** Null until it has been fetched, and when it can't be. */
export function useLanguageSupport(name: string | null): LanguageSupport | null {
  const [loaded, setLoaded] = useState<{ name: string | null; support: LanguageSupport }>();
  useEffect(() => {
    let isWanted = true;
    languageByName(name)
      ?.load()
      .then(
        (support) => isWanted && setLoaded({ name, support }),
        () => {
          // The text shows without colours.
        },
      );
    return () => {
      isWanted = false;
    };
  }, [name]);
  return loaded?.name === name ? loaded.support : null;
}
