import { useSyncExternalStore } from "react";
import { Listeners } from "../kit/listeners.js";

/** The configuration's `editor` record. It belongs to the data directory, so every window shows the same. */
export interface EditorRecord {
  keymap?: string;
  /** "app", a scheme's id, or "custom". */
  palette?: string;
  /** What the custom colours started from: a scheme's id or "app". */
  customBase?: string;
  customColors?: Record<string, string>;
  /** Both are on unless false. */
  lockFilesDuringTurns?: boolean;
  keepAwakeDuringTurns?: boolean;
}

export interface EditorConfig {
  editor?: EditorRecord;
}

/** The way to the server's record. */
export interface EditorRecordServer {
  /** As the server has it by now, never from a cache. */
  read(): Promise<EditorConfig>;
  /** Replaces the whole record; answers with the configuration after it. */
  write(record: EditorRecord): Promise<EditorConfig>;
  /** A refused change, with the server's sentence. */
  reportFailure(error: unknown): void;
}

const NO_SERVER: EditorRecordServer = {
  read: () => Promise.reject(new Error("The editor settings are not connected.")),
  write: () => Promise.reject(new Error("The editor settings are not connected.")),
  reportFailure: () => {},
};

/**
 * The only writer of the record. A change shows at once; the writes go one after another, each laid over what
 * the server has by then. So of two quick changes, or of changes in two windows, none is lost.
 */
export class EditorRecordStore {
  private server = NO_SERVER;
  private stored: EditorConfig | undefined;
  private pending: readonly EditorRecord[] = [];
  private shown: EditorConfig | undefined;
  private lastWrite: Promise<void> = Promise.resolve();
  private readonly listeners = new Listeners();

  connect(server: EditorRecordServer): void {
    this.server = server;
  }

  /** What the server answered to a read of the configuration, whoever asked. */
  receive(config: EditorConfig | undefined): void {
    if (!config) return;
    this.stored = config;
    this.refresh();
  }

  /** The stored record with the changes that are on their way; nothing until it has been read. */
  get = (): EditorConfig | undefined => this.shown;

  subscribe = this.listeners.add;

  /** Dropped while the record has not been read: there is nothing yet that the user could have changed. */
  change(change: EditorRecord): Promise<void> {
    if (!this.stored) return Promise.resolve();
    this.pending = [...this.pending, change];
    this.refresh();
    this.lastWrite = this.lastWrite.then(() => this.send(change));
    return this.lastWrite;
  }

  private async send(change: EditorRecord): Promise<void> {
    try {
      const { editor } = await this.server.read();
      this.stored = await this.server.write({ keymap: "default", ...editor, ...change });
    } catch (error) {
      this.server.reportFailure(error);
    } finally {
      this.pending = this.pending.filter((other) => other !== change);
      this.refresh();
    }
  }

  private refresh(): void {
    const editor = Object.assign({ keymap: "default" }, this.stored?.editor, ...this.pending);
    // A poll that brings nothing new draws nothing again.
    if (this.shown && JSON.stringify(editor) === JSON.stringify(this.shown.editor)) return;
    this.shown = { editor };
    this.listeners.tell();
  }
}

/** One for the page. The shell connects it to the server and hands it each configuration that is read. */
export const editorRecordStore = new EditorRecordStore();

/** The configuration as far as editors care; nothing until it has been read. */
export function useEditorConfig(): EditorConfig | undefined {
  return useSyncExternalStore(editorRecordStore.subscribe, editorRecordStore.get, editorRecordStore.get);
}
