import { type FileHandle, open } from "node:fs/promises";
import { isMissing } from "../../lib/file-error.js";
import type { ConversationEntry } from "./entry.js";
import { entriesFrom } from "./read-entries.js";

/** Follows a conversation as it grows: each reading gives what came since the one before, one after another. */
export class ConversationTail {
  private path: string | null = null;
  private offset = 0;
  private last: Promise<unknown> = Promise.resolve();

  constructor(private readonly locate: () => Promise<string | null>) {}

  /** Begins behind what is there now, without reading it. */
  skipToEnd(): Promise<void> {
    return this.inTurn(async (file) => {
      this.offset = (await file.stat()).size;
    });
  }

  /** Empty when nothing came, or when there is no conversation yet. */
  async read(): Promise<ConversationEntry[]> {
    const found: ConversationEntry[] = [];
    await this.each((entries) => {
      for (const entry of entries) found.push(entry);
    });
    return found;
  }

  /** Gives the new entries in pieces, between which everybody else gets a turn. */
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
    const turn = this.last.then(async () => {
      const file = await this.openFile();
      if (!file) return;
      try {
        await task(file);
      } finally {
        await file.close();
      }
    });
    this.last = turn.catch(() => undefined);
    return turn;
  }

  private async openFile(): Promise<FileHandle | null> {
    const known = this.path === null ? null : await open(this.path, "r").catch(() => null);
    if (known) return known;
    // A conversation moves when it goes on in another folder.
    this.path = await this.locate();
    if (this.path === null) return null;
    return open(this.path, "r").catch((error: unknown) => {
      if (isMissing(error)) return null;
      throw error;
    });
  }
}
