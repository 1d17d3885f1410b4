/*
 * Shows two texts side by side in a read-only merge view, with long unchanged parts folded. An
 * effect builds the view inside a frame element and rebuilds it when a text or the language
 * support changes. The fold settings and the keyboard support for folds are exported, so that
 * other diffs can behave the same way.
 */
import { MergeView } from "@codemirror/merge";
import { type Extension, Text } from "@codemirror/state";
import { EditorView, lineNumbers } from "@codemirror/view";
import { useEffect, useRef } from "react";
import { comparedLines } from "../../shell/diff/changed-lines.js";
import { focusDiffConfig } from "../../shell/diff/merge-diff.js";
import { readOnlyExtensions } from "../../shell/editor/editing-aids.js";
import { focusEditorTheme } from "../../shell/editor/theme.js";
import { useLanguageSupport } from "../../shell/editor/use-language-support.js";

/**
 * Three unchanged lines stay visible next to a change, and a fold needs at least six lines beyond
 * those. Between two changes, 12 unchanged lines leave 12 - 3 - 3 = 6 and are folded, but 11 leave
 * 5 and stay open.
 */
export const COLLAPSED = { margin: 3, minSize: 6 };

/** Makes the folded sections reachable by keyboard, because the library doesn't. */
export const foldsByKeys: Extension = [
  EditorView.domEventHandlers({
    keydown: (event, view) => {
      const { target } = event;
      const isFold = target instanceof HTMLElement && target.matches(".cm-collapsedLines");
      if (!isFold || (event.key !== "Enter" && event.key !== " ")) return false;
      target.click();
      // Focus the text, because the clicked fold is gone. Otherwise the next Tab would start at the top of the page.
      view.focus();
      // Marks the key as handled, which also prevents its default action, such as scrolling on
      // Space.
      return true;
    },
  }),
  EditorView.updateListener.of(({ view }) => {
    // Runs after each update, because the editor can draw new fold elements at any time. The
    // selector skips those that already have a tabindex.
    for (const fold of view.dom.querySelectorAll<HTMLElement>(".cm-collapsedLines:not([tabindex])")) {
      fold.tabIndex = 0;
    }
  }),
];

interface CompareViewProps {
  /** The left text. */
  original: string;
  modified: string;
  language: string | null;
}

/** Shows two texts next to each other. */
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
      comparedLines,
      foldsByKeys,
    ];
    const view = new MergeView({
      parent: frame.current,
      a: { doc: Text.of(original.split("\n")), extensions },
      b: { doc: Text.of(modified.split("\n")), extensions },
      collapseUnchanged: COLLAPSED,
      gutter: true,
      highlightChanges: false,
      diffConfig: focusDiffConfig,
    });
    // Runs before each rebuild too, so the frame holds one merge view at a time. Opened folds and
    // the scroll position are lost with the old one.
    return () => view.destroy();
  }, [original, modified, support]);
  return <div ref={frame} className="focus-diff min-h-0 flex-1 overflow-hidden *:h-full" />;
}
