import { type FileHandle, open } from "node:fs/promises";

const PIECE_BYTES = 512 * 1024;
const LINE_FEED = 0x0a;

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
      let room = PIECE_BYTES;
      while (this.offset < size) {
        const length = Math.min(room, size - this.offset);
        const { buffer, bytesRead } = await file.read(Buffer.allocUnsafe(length), 0, length, this.offset);
        const end = buffer.subarray(0, bytesRead).lastIndexOf(LINE_FEED);
        if (end >= 0) {
          take(buffer.toString("utf8", 0, end));
          this.offset += end + 1;
        } else if (bytesRead < length || this.offset + length >= size) return;
        else room *= 2;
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
