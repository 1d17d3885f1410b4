/** One drawing of the screen: nobody sees that output was held back for less. */
const JOIN_MS = 8;
/** A key's echo is far smaller, even where the program draws its whole input box again. */
const AT_ONCE_CHARS = 16_000;
/** A joined piece is sent when it has this size, however long it waited. Larger strings cost twice the time. */
const MAX_JOINED_CHARS = 64_000;

/**
 * Passes a terminal's output on. A flood comes in thousands of small pieces, which are joined; whatever comes alone
 * goes on at once, since somebody may be waiting for the echo of a key.
 */
export class TerminalFeed {
  private waiting: string[] = [];
  private waitingChars = 0;
  private offset = 0;
  private timer: NodeJS.Timeout | undefined;
  /** What went on since the present span began. */
  private sentChars = 0;
  private spanStart = 0;

  constructor(private readonly send: (text: string, offset: number) => void) {}

  push(text: string, offset: number): void {
    this.offset = offset;
    if (this.waiting.length === 0 && this.isCalm()) {
      this.sentChars += text.length;
      this.send(text, offset);
      return;
    }
    this.waiting.push(text);
    this.waitingChars += text.length;
    if (this.waitingChars >= MAX_JOINED_CHARS) this.flush();
    else this.timer ??= setTimeout(() => this.flush(), JOIN_MS);
  }

  /** Sends what waits. */
  flush(): void {
    const text = this.waiting.join("");
    this.discard();
    if (text === "") return;
    this.spanStart = performance.now();
    this.sentChars = text.length;
    this.send(text, this.offset);
  }

  /** Forgets what waits. */
  discard(): void {
    clearTimeout(this.timer);
    this.timer = undefined;
    this.waiting = [];
    this.waitingChars = 0;
  }

  private isCalm(): boolean {
    const now = performance.now();
    if (now - this.spanStart >= JOIN_MS) {
      this.spanStart = now;
      this.sentChars = 0;
    }
    return this.sentChars < AT_ONCE_CHARS;
  }
}
