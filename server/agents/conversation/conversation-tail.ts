import { type FileHandle, open } from "node:fs/promises";
import { isMissing } from "../../lib/file-error.js";
import type { ConversationEntry } from "./entry.js";
import { entriesFrom } from "./read-entries.js";

/**
 * Follows a growing conversation. Each read returns the entries that were added since the previous one. Reads run one
 * after another.
 */
export class ConversationTail {
  private path: string | null = null;
  private offset = 0;
  private last: Promise<unknown> = Promise.resolve();

  constructor(private readonly locate: () => Promise<string | null>) {}

  /** Skips all entries that exist now, without reading them. */
  skipToEnd(): Promise<void> {
    return this.inTurn(async (file) => {
      this.offset = (await file.stat()).size;
    });
  }

  /** Returns the new entries. Empty if there are none, or no conversation yet. */
  async read(): Promise<ConversationEntry[]> {
    const found: ConversationEntry[] = [];
    await this.each((entries) => {
      for (const entry of entries) found.push(entry);
    });
    return found;
  }

  /** Passes the new entries to `take` in pieces, so that other work can run in between. */
  each(take: (entries: readonly ConversationEntry[]) => void): Promise<void> {
    return this.inTurn(async (file) => {
      for (;;) {
        const { entries, next } = await entriesFrom(file, this.offset);
        const isOver = next === this.offset;
        this.offset = next;
        if (isOver) return;
        take(entries);
      }
    });
  }

  private inTurn(task: (file: FileHandle) => Promise<void>): Promise<void> {
    const run = this.last.then(async () => {
      const file = await this.openFile();
      if (!file) return;
      try {
        await task(file);
      } finally {
        await file.close();
      }
    });
    this.last = run.catch(() => undefined);
    return run;
  }

  private async openFile(): Promise<FileHandle | null> {
    const known = this.path === null ? null : await open(this.path, "r").catch(() => null);
    if (known) return known;
    // If the file is gone, search for it again, because it moves when the conversation continues in another folder.
    this.path = await this.locate();
    if (this.path === null) return null;
    return open(this.path, "r").catch((error: unknown) => {
      if (isMissing(error)) return null;
      throw error;
    });
  }
}
