import { useSyncExternalStore } from "react";
import { Listeners } from "../kit/listeners.js";

/** The `editor` record of the configuration. It is stored in the data directory, so every window shows the same. */
export interface EditorRecord {
  keymap?: string;
  /** "app", a scheme's id, or "custom". */
  palette?: string;
  /** What the custom colours are based on: a scheme's id or "app". */
  customBase?: string;
  customColors?: Record<string, string>;
  /** This setting and `keepAwakeDuringTurns` are on unless they are false. */
  lockFilesDuringTurns?: boolean;
  keepAwakeDuringTurns?: boolean;
}

export interface EditorConfig {
  editor?: EditorRecord;
}

/** How the store reads and writes the record on the server. */
export interface EditorRecordServer {
  /** Returns the server's current configuration, never a cached one. */
  read(): Promise<EditorConfig>;
  /** Replaces the whole record. Returns the new configuration. */
  write(record: EditorRecord): Promise<EditorConfig>;
  /** Called with the error if a change can't be saved. */
  reportFailure(error: unknown): void;
}

const NO_SERVER: EditorRecordServer = {
  read: () => Promise.reject(new Error("The editor settings are not connected.")),
  write: () => Promise.reject(new Error("The editor settings are not connected.")),
  reportFailure: () => {},
};

/**
 * The only writer of the record. A change shows at once and is then saved. The saves run one after another, and each
 * adds its change to the server's current record. So neither quick changes nor changes in two windows overwrite each
 * other.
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

  /** Call this with every configuration that the page reads from the server. */
  receive(config: EditorConfig | undefined): void {
    if (!config) return;
    this.stored = config;
    this.refresh();
  }

  /**
   * Returns the stored record with the changes that are still being saved. Undefined until the record has been read.
   */
  get = (): EditorConfig | undefined => this.shown;

  subscribe = this.listeners.add;

  /** Does nothing until the record has been read, because there is no value yet that the user could have changed. */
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
    // If a poll brings nothing new, the editors must not render again.
    if (this.shown && JSON.stringify(editor) === JSON.stringify(this.shown.editor)) return;
    this.shown = { editor };
    this.listeners.tell();
  }
}

/** The page's only store. The shell connects it to the server and passes each configuration to it. */
export const editorRecordStore = new EditorRecordStore();

/** Returns the part of the configuration that editors use. Undefined until it has been read. */
export function useEditorConfig(): EditorConfig | undefined {
  return useSyncExternalStore(editorRecordStore.subscribe, editorRecordStore.get, editorRecordStore.get);
}
