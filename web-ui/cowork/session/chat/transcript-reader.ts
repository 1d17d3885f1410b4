import { focusManager } from "@tanstack/react-query";
import { errorSentence } from "../../../kit/error-sentence.js";
import { KeptState } from "../../../shell/kept-state.js";
import { mergeTranscriptTurns, type TranscriptAnswer, type Turn } from "./turns.js";

export interface Transcript {
  turns: readonly Turn[];
  /** The turns that existed when the conversation was opened. */
  earlier: readonly Turn[];
  /**
   * The name of the file in which the agent stores the conversation, without its extension. Empty if there is none yet.
   */
  file: string;
  /** Whether the conversation has been read to its end at least once. */
  isRead: boolean;
  /** The status of the session when the conversation was last read. */
  status: TranscriptAnswer["status"] | undefined;
  /** Why the last attempt to read the conversation failed. Null if it worked. */
  failure: string | null;
}

type Ask = (from: { offset: number; file: string | undefined }) => Promise<TranscriptAnswer>;

const NOTHING: Transcript = {
  turns: [],
  earlier: [],
  file: "",
  isRead: false,
  status: undefined,
  failure: null,
};

/**
 * Follows the conversation of a card. Loads it in pieces, and shows them together once it has reached the end. Pauses
 * while the page is hidden.
 */
export class TranscriptReader {
  readonly transcript = new KeptState<Transcript>(NOTHING);
  private offset = 0;
  private pollMs = 0;
  private isOpen = false;
  private reading: Promise<void> | null = null;
  private timer: ReturnType<typeof setTimeout> | undefined;
  private unwatch = () => {};

  constructor(private readonly ask: Ask) {}

  open(pollMs: number): void {
    this.isOpen = true;
    this.pollMs = pollMs;
    this.unwatch = focusManager.subscribe((isVisible) => {
      if (isVisible) void this.read();
    });
    void this.read();
  }

  close(): void {
    this.isOpen = false;
    clearTimeout(this.timer);
    this.unwatch();
  }

  setPace(pollMs: number): void {
    if (pollMs === this.pollMs) return;
    this.pollMs = pollMs;
    if (this.isOpen && !this.reading) this.waitForNext();
  }

  /** Reads everything that exists at the time of this call. */
  async readToEnd(): Promise<void> {
    await this.reading;
    await this.read();
  }

  private async read(): Promise<void> {
    clearTimeout(this.timer);
    if (!this.isOpen) return;
    this.reading ??= this.readPieces()
      // Only store the error, because the next poll tries again.
      .catch((error: unknown) => this.transcript.change({ failure: errorSentence(error) }))
      .finally(() => {
        this.reading = null;
        this.waitForNext();
      });
    await this.reading;
  }

  private waitForNext(): void {
    clearTimeout(this.timer);
    if (!this.isOpen) return;
    this.timer = setTimeout(() => {
      if (focusManager.isFocused()) void this.read();
    }, this.pollMs);
  }

  private async readPieces(): Promise<void> {
    let { turns, file, earlier, isRead } = this.transcript.get();
    let { offset } = this;
    for (;;) {
      const answer = await this.ask({ offset, file: file || undefined });
      if (!this.isOpen) return;
      const isRestart = file !== "" && answer.file !== "" && answer.file !== file;
      if (isRestart || answer.reset) isRead = false;
      turns = mergeTranscriptTurns(turns, answer, isRestart);
      file = answer.file || file;
      const isEnd = answer.offset === offset && !answer.reset;
      offset = answer.offset;
      if (!isEnd) continue;
      if (!isRead) earlier = turns;
      this.offset = offset;
      this.transcript.change({ turns, file, earlier, isRead: true, status: answer.status, failure: null });
      return;
    }
  }
}
