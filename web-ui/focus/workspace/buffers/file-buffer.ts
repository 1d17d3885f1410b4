import type { RefObject } from "react";
import { errorSentence } from "../../../kit/error-sentence.js";
import type { LineSummary } from "../../../shell/diff/line-changes.js";
import type { DetectedLanguage } from "../../../shell/editor/languages.js";
import { KeptState } from "../../../shell/kept-state.js";
import { refusalCause, refusalCode } from "../../../shell/refusal.js";
import type { EditorController } from "../../editor/editor-controller.js";
import type { FilePort, ReadFile, TextFile } from "./file-port.js";

export interface TextBuffer extends Pick<TextFile, "hash" | "eol" | "readOnly"> {
  kind: "text";
  /** Identifies the load. Each time the file is loaded, it gets a new editor. */
  uid: number;
  initialText: string;
  /** Whether the editor has unsaved text. */
  dirty: boolean;
  language: string | null;
  languageSource: DetectedLanguage["source"] | "override";
  /**
   * The conflict, if the file on disk isn't the version that the text is based on. The hash is null if the file no
   * longer exists.
   */
  conflict: { currentHash: string | null } | null;
  formatError: string | null;
  /** A formatter in the folder that the user has not allowed yet. */
  formatApproval: { name: string; binary: string } | null;
}

export type BufferRecord =
  { kind: "loading" } | { kind: "error"; message: string } | Exclude<ReadFile, { kind: "text" }> | TextBuffer;

export interface BufferRules {
  files: FilePort;
  languageOf(path: string, text: string): Pick<TextBuffer, "language" | "languageSource">;
  /**
   * Shows the user an error. The sentence contains the file's current path, and `saved` gets that path too, even if the
   * file was renamed during the save.
   */
  reportFailure(sentence: string): void;
  saved(path: string): void;
}

/** The part of an editor that is needed for reading and writing its file. */
type TextHolder = Pick<EditorController, "getValue" | "applyExternal" | "replaceText" | "markSaved">;

/** A character at the start of some files that isn't part of their text, so the editor doesn't get it. */
const BYTE_ORDER_MARK = "\ufeff";

let lastUid = 0;
let lastId = 0;

/**
 * An open file. Its text is in the editor. This class stores the version that was last on the disk, and compares it
 * with each save and each change from outside. Saving, reloading and applying changes run one after the other. A rename
 * only changes `path`.
 */
export class FileBuffer<Editor extends TextHolder = EditorController> extends KeptState<{
  record: BufferRecord;
}> {
  /** Stays the same when the file is renamed. */
  readonly id = ++lastId;
  readonly editor: RefObject<Editor | null> = { current: null };
  private mark = "";
  private savedText = "";
  private loads = 0;
  private last: Promise<unknown> = Promise.resolve();
  private waitingLook: Promise<LineSummary | null> | null = null;

  constructor(
    public path: string,
    private readonly rules: BufferRules,
  ) {
    super({ record: { kind: "loading" } });
  }

  get record(): BufferRecord {
    return this.get().record;
  }

  private get text(): TextBuffer | null {
    return this.record.kind === "text" ? this.record : null;
  }

  /** Whether there is unsaved text. A read-only file can't have any. */
  isDirty(): boolean {
    const { text } = this;
    const editor = this.editor.current;
    return !!text && !text.readOnly && !!editor && editor.getValue() !== this.savedText;
  }

  changeText(change: Partial<TextBuffer>): void {
    const { text } = this;
    if (text) this.change({ record: { ...text, ...change } });
  }

  async load(): Promise<void> {
    this.loads += 1;
    const own = this.loads;
    this.change({ record: { kind: "loading" } });
    let record: BufferRecord;
    try {
      const file = await this.read();
      if (own !== this.loads) return;
      record = file.kind === "text" ? this.begin(file) : file;
    } catch (error) {
      record = { kind: "error", message: errorSentence(error) };
    }
    if (own === this.loads) this.change({ record });
  }

  private begin({ content, hash, eol, readOnly }: TextFile): TextBuffer {
    lastUid += 1;
    this.savedText = content;
    return {
      kind: "text",
      uid: lastUid,
      initialText: content,
      hash,
      eol,
      readOnly,
      dirty: false,
      ...this.rules.languageOf(this.path, content),
      conflict: null,
      formatError: null,
      formatApproval: null,
    };
  }

  private async read(): Promise<ReadFile> {
    const file = await this.rules.files.read(this.path);
    return file.kind === "text" ? { ...file, content: this.unmarked(file.content) } : file;
  }

  private unmarked(content: string): string {
    this.mark = content.startsWith(BYTE_ORDER_MARK) ? BYTE_ORDER_MARK : "";
    return content.slice(this.mark.length);
  }

  /** Saves unsaved text. Returns false if it could not be saved. */
  save(): Promise<boolean> {
    return this.inTurn(async () => {
      const { text } = this;
      if (!text || (!text.conflict && !this.isDirty())) return true;
      return this.write(text.hash);
    });
  }

  /** Saves even if nothing has changed, because a formatter may change the text. */
  saveAgain(): Promise<boolean> {
    return this.inTurn(async () => (this.text ? this.write(this.text.hash) : false));
  }

  /** Saves the user's text over the version that another program has written in the meantime. */
  keepMine(): Promise<boolean> {
    return this.inTurn(async () =>
      this.text?.conflict ? this.write(this.text.conflict.currentHash) : false,
    );
  }

  private async write(baseHash: string | null): Promise<boolean> {
    const { text } = this;
    const editor = this.editor.current;
    if (!text || !editor || text.readOnly) return true;
    const sent = editor.getValue();
    const { mark } = this;
    try {
      const { path } = this;
      const file = { path, content: mark + sent, baseHash, eol: text.eol };
      const answer = await this.rules.files.write(file);
      const saved = answer.content === undefined ? sent : this.unmarked(answer.content);
      // Don't replace what the user has typed in the meantime. It still has to be saved.
      if (editor.getValue() === sent) editor.applyExternal(saved, false, false);
      this.settle(editor, saved, {
        hash: answer.hash,
        formatError: answer.formatError ?? null,
        formatApproval: answer.formatApproval ?? null,
      });
      this.rules.saved(this.path);
      return true;
    } catch (error) {
      if (refusalCause(error, "FILE_CONFLICT")) {
        // If the response of an earlier save was lost, the file contains our own text. That is no conflict.
        await this.look(false);
        return !this.text?.conflict && !this.isDirty();
      }
      this.rules.reportFailure(`Could not save ${this.path}: ${errorSentence(error)}`);
      return false;
    }
  }

  /** Replaces the user's text with the one on the disk. Undo restores it. */
  reload(): Promise<void> {
    return this.inTurn(async () => {
      try {
        const file = await this.read();
        const editor = this.editor.current;
        if (file.kind !== "text" || !editor || !this.text) return await this.load();
        editor.replaceText(file.content);
        this.settle(editor, file.content, file);
      } catch (error) {
        this.rules.reportFailure(`Could not reload ${this.path}: ${errorSentence(error)}`);
      }
    });
  }

  /**
   * Applies a change on the disk, or marks a conflict if the user has unsaved text. Returns what has changed in the
   * editor, or null if nothing has. Events may be late and don't contain the text, so the file is read. While a read is
   * queued, it also covers all further events.
   */
  applyDiskChange(byClaude: boolean): Promise<LineSummary | null> {
    this.waitingLook ??= this.inTurn(() => {
      this.waitingLook = null;
      return this.look(byClaude);
    });
    return this.waitingLook;
  }

  private async look(byClaude: boolean): Promise<LineSummary | null> {
    const { mark } = this;
    try {
      return this.take(await this.read(), byClaude);
    } catch (error) {
      this.mark = mark;
      if (refusalCode(error) === "NOT_FOUND") this.changeText({ conflict: { currentHash: null } });
      return null;
    }
  }

  private take(file: ReadFile, byClaude: boolean): LineSummary | null {
    const { text, record } = this;
    if (!text) {
      // The file wasn't a text when it was last read, perhaps because it was incomplete or missing. If it still isn't
      // one, store the new record, because a picture's address contains its hash.
      if (file.kind === "text") void this.load();
      else if (!isSame(record, file)) this.change({ record: file });
      return null;
    }
    const editor = this.editor.current;
    if (!editor) return null;
    if (file.kind !== "text") {
      if (!this.isDirty()) this.change({ record: file });
      return null;
    }
    const typed = editor.getValue();
    if (file.hash === text.hash || file.content === typed) {
      if (file.hash !== text.hash || text.conflict) this.settle(editor, file.content, file);
      return null;
    }
    if (typed !== this.savedText && !text.readOnly) {
      this.changeText({ conflict: { currentHash: file.hash } });
      return null;
    }
    const lines = editor.applyExternal(file.content, byClaude);
    this.settle(editor, file.content, file);
    return lines;
  }

  /** Stores the file's new version, with which the editor's text is compared from now on. */
  private settle(editor: Editor, saved: string, change: Partial<TextBuffer> & { hash: string }): void {
    const { hash, eol, readOnly, formatError, formatApproval } = change;
    this.savedText = saved;
    this.changeText({
      hash,
      conflict: null,
      ...(eol && { eol }),
      ...(readOnly !== undefined && { readOnly }),
      ...(formatError !== undefined && { formatError }),
      ...(formatApproval !== undefined && { formatApproval }),
    });
    editor.markSaved(saved);
  }

  /** Runs one job after the other, even if one fails. */
  private inTurn<T>(job: () => Promise<T>): Promise<T> {
    const done = this.last.then(job);
    this.last = done.catch(() => undefined);
    return done;
  }
}

function isSame(record: BufferRecord, file: ReadFile): boolean {
  return JSON.stringify(record) === JSON.stringify(file);
}
