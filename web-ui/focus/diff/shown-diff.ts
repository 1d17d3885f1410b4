import type { LanguageSupport } from "@codemirror/language";
import { MergeView, unifiedMergeView } from "@codemirror/merge";
import { EditorState, type Extension, Text } from "@codemirror/state";
import { EditorView, lineNumbers } from "@codemirror/view";
import type { LineChange } from "../../shell/diff/line-changes.js";
import { focusDiffConfig } from "../../shell/diff/merge-diff.js";
import { readOnlyExtensions } from "../../shell/editor/editing-aids.js";
import { focusEditorTheme } from "../../shell/editor/theme.js";
import { COLLAPSED } from "../editor/compare-view.js";
import type { DiffStyle } from "./diff-style.js";
import { keepLevel, levelGaps } from "./level-lines.js";

interface ShownDiffOptions {
  parent: HTMLElement;
  original: string;
  modified: string;
  changes: readonly LineChange[];
  style: DiffStyle;
  language: LanguageSupport | null;
  /** For the new text: buttons and comments. */
  extensions: Extension;
}

/** A diff on the page, until it is destroyed. */
export interface ShownDiff {
  /** Holds the new text. */
  view: EditorView;
  /** What scrolls. */
  scroller: HTMLElement;
  destroy(): void;
}

/** The folded stretches are buttons that no key reaches. */
const foldsByKeys: Extension = [
  EditorView.domEventHandlers({
    keydown: (event) => {
      const { target } = event;
      const isFold = target instanceof HTMLElement && target.matches(".cm-collapsedLines");
      if (!isFold || (event.key !== "Enter" && event.key !== " ")) return false;
      target.click();
      return true;
    },
  }),
  EditorView.updateListener.of(({ view }) => {
    for (const fold of view.dom.querySelectorAll<HTMLElement>(".cm-collapsedLines:not([tabindex])")) {
      fold.tabIndex = 0;
    }
  }),
];

export function showDiff(options: ShownDiffOptions): ShownDiff {
  const { parent, original, modified, changes, style, language, extensions } = options;
  const [a, b] = [Text.of(original.split("\n")), Text.of(modified.split("\n"))];
  const common: Extension = [
    readOnlyExtensions(true),
    lineNumbers(),
    focusEditorTheme,
    language ?? [],
    foldsByKeys,
  ];
  if (style === "side") {
    const merge: MergeView = new MergeView({
      parent,
      a: {
        doc: a,
        extensions: [
          common,
          EditorView.lineWrapping,
          EditorView.contentAttributes.of({ "aria-label": "Old text" }),
          levelGaps,
        ],
      },
      b: {
        doc: b,
        extensions: [
          common,
          EditorView.lineWrapping,
          EditorView.contentAttributes.of({ "aria-label": "New text" }),
          keepLevel(changes, () => merge.a),
          extensions,
        ],
      },
      collapseUnchanged: COLLAPSED,
      gutter: true,
      diffConfig: focusDiffConfig,
    });
    return { view: merge.b, scroller: merge.dom, destroy: () => merge.destroy() };
  }
  const view = new EditorView({
    parent,
    state: EditorState.create({
      doc: b,
      extensions: [
        common,
        EditorView.contentAttributes.of({ "aria-label": "Changes" }),
        unifiedMergeView({
          original: a,
          mergeControls: false,
          gutter: true,
          collapseUnchanged: COLLAPSED,
          diffConfig: focusDiffConfig,
        }),
        extensions,
      ],
    }),
  });
  return { view, scroller: view.scrollDOM, destroy: () => view.destroy() };
}
