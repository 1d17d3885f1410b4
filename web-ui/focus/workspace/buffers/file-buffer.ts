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
  /** Of the load that made it: a new one is a new editor. */
  uid: number;
  initialText: string;
  /** The editor holds what is not saved. */
  dirty: boolean;
  language: string | null;
  languageSource: DetectedLanguage["source"] | "override";
  /** The file is another one than the text goes by; the hash is null when it is gone. */
  conflict: { currentHash: string | null } | null;
  formatError: string | null;
  /** A program of the folder that the user has not allowed yet. */
  formatApproval: { name: string; binary: string } | null;
}

export type BufferRecord =
  { kind: "loading" } | { kind: "error"; message: string } | Exclude<ReadFile, { kind: "text" }> | TextBuffer;

export interface BufferRules {
  files: FilePort;
  languageOf(path: string, text: string): Pick<TextBuffer, "language" | "languageSource">;
  /** Each gets the path as it is by then. */
  tellFailure(sentence: string): void;
  saved(path: string): void;
}

/** As much of an editor as the disk has to do with. */
type TextHolder = Pick<EditorController, "getValue" | "applyExternal" | "replaceText" | "markSaved">;

/** In front of a text it belongs to the file and not to what is written. */
const BYTE_ORDER_MARK = "\ufeff";

let lastUid = 0;
let lastId = 0;

/**
 * An open file. Its text lives in the editor; here is what the disk last had, by which every save and every outside
 * change is judged. Whatever reads or writes the file goes one after another. A rename changes the path under it.
 */
export class FileBuffer<Editor extends TextHolder = EditorController> extends KeptState<{
  record: BufferRecord;
}> {
  /** Stays when the file gets another name. */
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

  /** Nobody can write what is read-only, so nothing of it can be lost. */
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

  /** True when all that is typed is on the disk. */
  save(): Promise<boolean> {
    return this.inTurn(async () => {
      const { text } = this;
      if (!text || (!text.conflict && !this.isDirty())) return true;
      return this.write(text.hash);
    });
  }

  /** Also when nothing has changed: a formatter may. */
  saveAgain(): Promise<boolean> {
    return this.inTurn(async () => (this.text ? this.write(this.text.hash) : false));
  }

  /** Over what came onto the disk meanwhile. */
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
      // What was typed meanwhile stays, and is still to be saved.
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
        // An answer that got lost leaves our own text there, which is no conflict.
        await this.look(false);
        return !this.text?.conflict && !this.isDirty();
      }
      this.rules.tellFailure(`Could not save ${this.path}: ${errorSentence(error)}`);
      return false;
    }
  }

  /** The disk's text instead of the user's, which undo still has. */
  reload(): Promise<void> {
    return this.inTurn(async () => {
      try {
        const file = await this.read();
        const editor = this.editor.current;
        if (file.kind !== "text" || !editor || !this.text) return await this.load();
        editor.replaceText(file.content);
        this.settle(editor, file.content, file);
      } catch (error) {
        this.rules.tellFailure(`Could not reload ${this.path}: ${errorSentence(error)}`);
      }
    });
  }

  /**
   * Takes in what has happened on the disk, or tells of it where the user has unsaved text. Events say little, and may
   * be late, so the file is read; one reading that still waits for its turn serves all of them.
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
      // A picture's address goes by its hash. What could not be read may be there by now, or have been read too early.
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

  /** From now on the file is as given, and the editor's text is judged by it. */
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

  /** One job after another, whatever becomes of each. */
  private inTurn<T>(job: () => Promise<T>): Promise<T> {
    const done = this.last.then(job);
    this.last = done.catch(() => undefined);
    return done;
  }
}

function isSame(record: BufferRecord, file: ReadFile): boolean {
  return JSON.stringify(record) === JSON.stringify(file);
}
