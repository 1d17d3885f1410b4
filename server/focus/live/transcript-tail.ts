import { type FileHandle, open } from "node:fs/promises";
import { readWholeLines } from "../../agents/agent/whole-lines.js";

const PIECE_BYTES = 512 * 1024;

/**
 * Follows a conversation as it grows: each reading gives the whole lines that came since the one before. Readings
 * run one after another, and in pieces, since conversations reach hundreds of megabytes.
 */
export class TranscriptTail {
  private path: string | null = null;
  private offset = 0;
  private last: Promise<unknown> = Promise.resolve();

  constructor(private readonly locate: () => Promise<string | null>) {}

  /** Begins behind what is there now, without reading it. */
  skipToEnd(): Promise<void> {
    return this.inTurn(async (_, size) => {
      this.offset = size;
    });
  }

  /** Empty when nothing came, or when there is no conversation yet. */
  async read(): Promise<string> {
    const pieces: string[] = [];
    await this.each((lines) => pieces.push(lines));
    return pieces.join("\n");
  }

  /** Gives the new lines in pieces, between which everybody else gets a turn. */
  each(take: (lines: string) => void): Promise<void> {
    return this.inTurn(async (file, size) => {
      // A shorter file was cut or replaced.
      if (size < this.offset) this.offset = 0;
      for (;;) {
        const piece = await readWholeLines(file, this.offset, size, PIECE_BYTES);
        if (!piece) return;
        take(piece.text);
        this.offset = piece.next;
      }
    });
  }

  private inTurn(task: (file: FileHandle, size: number) => Promise<void>): Promise<void> {
    const turn = this.last.then(async () => {
      this.path ??= await this.locate().catch(() => null);
      const file = this.path === null ? null : await open(this.path, "r").catch(() => null);
      if (!file) return;
      try {
        await task(file, (await file.stat()).size);
      } finally {
        await file.close();
      }
    });
    this.last = turn.catch(() => undefined);
    return turn;
  }
}
