/*
 * Puts a read-only diff of two texts into a parent element and returns a handle to it. The inline
 * style uses one editor, and the other style uses a merge view with an editor for each text. The
 * same precomputed line changes serve both: they drive the folding in the first and line up
 * unchanged lines in the second. Through the handle, the caller reaches the editor with the new
 * text and the scrolling element, and finally removes the diff.
 */
import type { LanguageSupport } from "@codemirror/language";
import { MergeView } from "@codemirror/merge";
import { type Extension, Text } from "@codemirror/state";
import { EditorView, lineNumbers } from "@codemirror/view";
import { comparedLines } from "../../shell/diff/changed-lines.js";
import { showInline } from "../../shell/diff/inline-diff.js";
import { type LineChange, withoutEmptyLastLine } from "../../shell/diff/line-changes.js";
import { focusDiffConfig } from "../../shell/diff/merge-diff.js";
import { readOnlyExtensions } from "../../shell/editor/editing-aids.js";
import { focusEditorTheme } from "../../shell/editor/theme.js";
import { COLLAPSED, foldsByKeys } from "../editor/compare-view.js";
import type { DiffStyle } from "./diff-style.js";
import { foldUnchanged } from "./fold-unchanged.js";
import { alignUnchangedLines, levelGaps } from "./level-lines.js";

interface ShownDiffOptions {
  parent: HTMLElement;
  original: string;
  modified: string;
  changes: readonly LineChange[];
  style: DiffStyle;
  language: LanguageSupport | null;
  /** The buttons and comments in the new text. */
  extensions: Extension;
}

/** A diff on the page, until it is destroyed. */
export interface ShownDiff {
  /** The editor with the new text. */
  view: EditorView;
  /** The element that scrolls. */
  scroller: HTMLElement;
  destroy(): void;
}

export function showDiff(options: ShownDiffOptions): ShownDiff {
  const { parent, original, modified, changes, style, language, extensions } = options;
  // Splits at newlines only, so a carriage return stays part of its line. An empty text gives one
  // empty line, not zero lines, which Text.of would reject.
  const [before, after] = [original.split("\n"), modified.split("\n")];
  if (style === "inline") {
    const { view } = showInline({
      parent,
      language,
      marksWords: true,
      text: { before, after, changes: withoutEmptyLastLine(changes, before, after) },
      extensions: [
        readOnlyExtensions(true),
        EditorView.contentAttributes.of({ "aria-label": "Changes" }),
        foldUnchanged(changes),
        extensions,
      ],
    });
    return { view, scroller: view.scrollDOM, destroy: () => view.destroy() };
  }
  const common: Extension = [
    readOnlyExtensions(true),
    lineNumbers(),
    focusEditorTheme,
    language ?? [],
    foldsByKeys,
    comparedLines,
    EditorView.lineWrapping,
  ];
  // The callback below reads merge.a late, because merge has no value yet while the constructor
  // runs. Calling it during construction would throw.
  const merge: MergeView = new MergeView({
    parent,
    a: {
      doc: Text.of(before),
      extensions: [common, EditorView.contentAttributes.of({ "aria-label": "Old text" }), levelGaps],
    },
    b: {
      doc: Text.of(after),
      extensions: [
        common,
        EditorView.contentAttributes.of({ "aria-label": "New text" }),
        alignUnchangedLines(changes, () => merge.a),
        extensions,
      ],
    },
    collapseUnchanged: COLLAPSED,
    gutter: true,
    highlightChanges: false,
    diffConfig: focusDiffConfig,
  });
  // Destroys the whole merge view, because destroying only the returned editor would leave the one
  // with the old text behind.
  return { view: merge.b, scroller: merge.dom, destroy: () => merge.destroy() };
}
