import type { Extension } from "@codemirror/state";
import type { EditorView } from "@codemirror/view";
import type { EditorConfig } from "./editor-record.js";

export const editorKeymapLabels = {
  default: "Standard",
  jetbrains: "JetBrains",
  vim: "Vim",
  emacs: "Emacs",
} as const;

export type EditorKeymap = keyof typeof editorKeymapLabels;

export function isEditorKeymap(name: unknown): name is EditorKeymap {
  return typeof name === "string" && Object.hasOwn(editorKeymapLabels, name);
}

export function editorKeymapOf(config: EditorConfig | undefined): EditorKeymap {
  const name = config?.editor?.keymap;
  return isEditorKeymap(name) ? name : "default";
}

const editorKeymapCache = new Map<EditorKeymap, Promise<Extension>>();
const editorSaveActions = new WeakMap<EditorView, () => void>();

/** Registers what the save commands of Vim and Emacs do in an editor. Returns the function that removes it. */
export function registerEditorSave(view: EditorView, save: () => void): () => void {
  editorSaveActions.set(view, save);
  return () => {
    if (editorSaveActions.get(view) === save) editorSaveActions.delete(view);
  };
}

/** Loads key bindings when an editor first needs them, and only once. If loading fails, the next call tries again. */
export function loadEditorKeymap(name: EditorKeymap): Promise<Extension> {
  const cached = editorKeymapCache.get(name);
  if (cached) return cached;
  const loading = loaders[name]();
  editorKeymapCache.set(name, loading);
  loading.catch(() => editorKeymapCache.delete(name));
  return loading;
}

const loaders: Record<EditorKeymap, () => Promise<Extension>> = {
  default: async () => [],
  jetbrains: async () => (await import("./jetbrains-keys.js")).jetbrainsKeys(),
  vim: async () => {
    const { Vim, vim } = await import("@replit/codemirror-vim");
    Vim.defineEx("write", "w", (editor) => editorSaveActions.get(editor.cm6)?.());
    return vim();
  },
  emacs: async () => {
    const { EmacsHandler, emacs } = await import("@replit/codemirror-emacs");
    EmacsHandler.bindKey("C-x C-s", (view: EditorView) => editorSaveActions.get(view)?.());
    return emacs();
  },
};
