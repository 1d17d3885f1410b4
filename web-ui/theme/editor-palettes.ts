import { colorsByKey } from "./color-row.js";
import type { PaletteMode } from "./palettes.js";

export const editorColorKeys = [
  "background",
  "text",
  "lineNumbers",
  "cursor",
  "selection",
  "keyword",
  "string",
  "function",
  "type",
  "variable",
  "property",
  "number",
  "operator",
  "tag",
  "comment",
  "meta",
  "invalid",
] as const;

export type EditorColorKey = (typeof editorColorKeys)[number];
/** Lower-case "#rrggbb" texts. */
export type EditorColors = Record<EditorColorKey, string>;

export const editorColorLabels: Record<EditorColorKey, string> = {
  background: "Background",
  text: "Text",
  lineNumbers: "Line numbers",
  cursor: "Cursor",
  selection: "Selection",
  keyword: "Keywords",
  string: "Strings",
  function: "Functions",
  type: "Types and classes",
  variable: "Variables",
  property: "Properties and attributes",
  number: "Numbers and constants",
  operator: "Operators",
  tag: "Tags",
  comment: "Comments",
  meta: "Annotations and directives",
  invalid: "Errors",
};

export const editorColorVariables: Record<EditorColorKey, string> = {
  background: "--editor-bg",
  text: "--editor-fg",
  lineNumbers: "--editor-gutter",
  cursor: "--editor-cursor",
  selection: "--editor-selection",
  keyword: "--syntax-keyword",
  string: "--syntax-string",
  function: "--syntax-function",
  type: "--syntax-type",
  variable: "--syntax-variable",
  property: "--syntax-property",
  number: "--syntax-number",
  operator: "--syntax-operator",
  tag: "--syntax-tag",
  comment: "--syntax-comment",
  meta: "--syntax-meta",
  invalid: "--syntax-invalid",
};

export interface EditorPalette {
  id: string;
  label: string;
  mode: PaletteMode;
  colors: EditorColors;
}

/** Custom colours are based on this scheme if their record doesn't name a known one. */
export const baseEditorPalette = scheme(
  "one-dark",
  "One Dark",
  "dark",
  "#282c34 #abb2bf #636d83 #528bff #3e4451 #c678dd #98c379 #61afef #e5c07b #abb2bf #e06c75 #d19a66 #56b6c2 #e06c75 #7d8799 #7d8799 #f44747",
);

export const editorPalettes: readonly EditorPalette[] = [
  baseEditorPalette,
  scheme(
    "dracula",
    "Dracula",
    "dark",
    "#282a36 #f8f8f2 #6272a4 #f8f8f2 #44475a #ff79c6 #f1fa8c #50fa7b #8be9fd #f8f8f2 #50fa7b #bd93f9 #ff79c6 #ff79c6 #6272a4 #ffb86c #ff5555",
  ),
  scheme(
    "monokai",
    "Monokai",
    "dark",
    "#272822 #f8f8f2 #90908a #f8f8f0 #49483e #f92672 #e6db74 #a6e22e #66d9ef #f8f8f2 #a6e22e #ae81ff #f92672 #f92672 #75715e #fd971f #f44747",
  ),
  scheme(
    "darcula",
    "Darcula",
    "dark",
    "#2b2b2b #a9b7c6 #606366 #bbbbbb #214283 #cc7832 #6a8759 #ffc66d #a9b7c6 #a9b7c6 #9876aa #6897bb #a9b7c6 #e8bf6a #808080 #bbb529 #bc3f3c",
  ),
  scheme(
    "nord",
    "Nord",
    "dark",
    "#2e3440 #d8dee9 #4c566a #d8dee9 #434c5e #81a1c1 #a3be8c #88c0d0 #8fbcbb #d8dee9 #8fbcbb #b48ead #81a1c1 #81a1c1 #616e88 #5e81ac #bf616a",
  ),
  scheme(
    "tokyo-night",
    "Tokyo Night",
    "dark",
    "#1a1b26 #a9b1d6 #3b4261 #c0caf5 #283457 #bb9af7 #9ece6a #7aa2f7 #2ac3de #c0caf5 #73daca #ff9e64 #89ddff #f7768e #565f89 #e0af68 #db4b4b",
  ),
  scheme(
    "gruvbox-dark",
    "Gruvbox Dark",
    "dark",
    "#282828 #ebdbb2 #7c6f64 #ebdbb2 #504945 #fb4934 #b8bb26 #8ec07c #fabd2f #ebdbb2 #83a598 #d3869b #fe8019 #fb4934 #928374 #fe8019 #cc241d",
  ),
  scheme(
    "solarized-dark",
    "Solarized Dark",
    "dark",
    "#002b36 #839496 #586e75 #839496 #073642 #859900 #2aa198 #268bd2 #b58900 #839496 #268bd2 #d33682 #859900 #268bd2 #586e75 #cb4b16 #dc322f",
  ),
  scheme(
    "github-dark",
    "GitHub Dark",
    "dark",
    "#0d1117 #e6edf3 #6e7681 #e6edf3 #264f78 #ff7b72 #a5d6ff #d2a8ff #ffa657 #e6edf3 #79c0ff #79c0ff #ff7b72 #7ee787 #8b949e #79c0ff #f85149",
  ),
  scheme(
    "solarized-light",
    "Solarized Light",
    "light",
    "#fdf6e3 #657b83 #93a1a1 #657b83 #eee8d5 #859900 #2aa198 #268bd2 #b58900 #657b83 #268bd2 #d33682 #859900 #268bd2 #93a1a1 #cb4b16 #dc322f",
  ),
  scheme(
    "github-light",
    "GitHub Light",
    "light",
    "#ffffff #1f2328 #8c959f #1f2328 #add6ff #cf222e #0a3069 #8250df #953800 #1f2328 #0550ae #0550ae #cf222e #116329 #6e7781 #6639ba #82071e",
  ),
  scheme(
    "intellij-light",
    "IntelliJ Light",
    "light",
    "#ffffff #080808 #adadad #000000 #a6d2ff #0033b3 #067d17 #00627a #000000 #080808 #871094 #1750eb #080808 #0033b3 #8c8c8c #9e880d #f50000",
  ),
];

export function editorPaletteById(id: string | undefined): EditorPalette | undefined {
  return editorPalettes.find((entry) => entry.id === id);
}

/** Creates a row of the table. `colorList` has the colours in the order of `editorColorKeys`. */
function scheme(id: string, label: string, mode: PaletteMode, colorList: string): EditorPalette {
  return { id, label, mode, colors: colorsByKey(editorColorKeys, colorList) };
}
