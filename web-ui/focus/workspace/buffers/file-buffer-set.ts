import type { RefObject } from "react";
import { showToast } from "../../../kit/toast-store.js";
import { detectLanguage } from "../../../shell/editor/languages.js";
import { KeptState, useKeptState } from "../../../shell/kept-state.js";
import { pageCache } from "../../../shell/page-cache.js";
import type { EditorController } from "../../editor/editor-controller.js";
import { isUnder } from "../../model/tab-keys.js";
import { type BufferRecord, type BufferRules, FileBuffer } from "./file-buffer.js";
import { type FilePort, serverFiles } from "./file-port.js";
import { chooseLanguage, chosenLanguage } from "./language-choices.js";

/** The open files of a session, by path. */
export class FileBufferSet extends KeptState<{ buffers: ReadonlyMap<string, FileBuffer> }> {
  private readonly rules: BufferRules;

  constructor(
    private readonly sessionId: string,
    files: FilePort = serverFiles(sessionId),
  ) {
    super({ buffers: new Map() });
    this.rules = {
      files,
      languageOf: (path, text) => {
        const language = chosenLanguage(sessionId, path);
        if (language !== undefined) return { language, languageSource: "override" };
        const { name, source } = detectLanguage(path, text);
        return { language: name, languageSource: source };
      },
      reportFailure: (sentence) => showToast(sentence, "error"),
      saved: () => void pageCache.focus.files.listDir.invalidate({ sessionId }),
    };
  }

  bufferOf(path: string): FileBuffer | undefined {
    return this.get().buffers.get(path);
  }

  /** Loads a file. If it is already loaded, does nothing, unless it could not be read or `force` is true. */
  async load(path: string, force = false): Promise<void> {
    const known = this.bufferOf(path);
    if (known && !force && known.record.kind !== "error") return;
    const buffer = known ?? new FileBuffer(path, this.rules);
    if (!known) this.change({ buffers: new Map(this.get().buffers).set(path, buffer) });
    await buffer.load();
  }

  async save(path: string): Promise<boolean> {
    return (await this.bufferOf(path)?.save()) ?? true;
  }

  async saveAgain(path: string): Promise<boolean> {
    return (await this.bufferOf(path)?.saveAgain()) ?? false;
  }

  async keepMine(path: string): Promise<void> {
    await this.bufferOf(path)?.keepMine();
  }

  async reload(path: string): Promise<void> {
    await this.bufferOf(path)?.reload();
  }

  setLanguage(path: string, language: string | null): void {
    chooseLanguage(this.sessionId, path, language);
    this.bufferOf(path)?.changeText({ language, languageSource: "override" });
  }

  /** Forgets a file, or all files of a folder. */
  drop(path: string): void {
    const left = [...this.get().buffers].filter(([key]) => !isUnder(key, path));
    this.change({ buffers: new Map(left) });
  }

  /**
   * Renames a file, or all files of a folder. Unsaved text is kept, and a save that is still running uses the new name.
   */
  move(from: string, to: string): void {
    const moved = new Map<string, FileBuffer>();
    for (const [path, buffer] of this.get().buffers) {
      if (!isUnder(path, from)) {
        if (!moved.has(path)) moved.set(path, buffer);
        continue;
      }
      buffer.path = to + path.slice(from.length);
      moved.set(buffer.path, buffer);
    }
    this.change({ buffers: moved });
  }

  dirtyPaths(): string[] {
    return [...this.get().buffers].filter(([, buffer]) => buffer.isDirty()).map(([path]) => path);
  }

  editorOf(path: string): EditorController | null {
    return this.refOf(path)?.current ?? null;
  }

  refOf(path: string): RefObject<EditorController | null> | undefined {
    return this.bufferOf(path)?.editor;
  }

  /** Returns the open files that contain text. */
  textPaths(): string[] {
    return [...this.get().buffers].filter(([, { record }]) => record.kind === "text").map(([path]) => path);
  }
}

const unread = new KeptState<{ record: BufferRecord }>({ record: { kind: "loading" } });

export function useBuffer(buffers: FileBufferSet, path: string): BufferRecord {
  const buffer = useKeptState(buffers, (state) => state.buffers.get(path));
  return useKeptState(buffer ?? unread, ({ record }) => record);
}
