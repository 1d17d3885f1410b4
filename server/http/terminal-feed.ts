/**
 * Output waits at most this long to be joined with more. The user doesn't notice, because most screens need longer to
 * show a new frame.
 */
const JOIN_MS = 8;
/**
 * Output is sent at once until this many characters were sent within `JOIN_MS`. The echo of a key is far shorter, even
 * if the program redraws its whole input box.
 */
const AT_ONCE_CHARS = 16_000;
/**
 * Joined output is sent once it has this size, however short it has waited, because larger strings are slower to send.
 */
const MAX_JOINED_CHARS = 64_000;

/**
 * Passes on a terminal's output. A flood of output arrives in thousands of small pieces, which are joined. A single
 * piece is passed on at once, because the user may be waiting for the echo of a key.
 */
export class TerminalFeed {
  private waiting: string[] = [];
  private waitingChars = 0;
  private offset = 0;
  private timer: NodeJS.Timeout | undefined;
  /** How many characters were sent since `spanStart`. */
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

  flush(): void {
    const text = this.waiting.join("");
    this.discard();
    if (text === "") return;
    this.spanStart = performance.now();
    this.sentChars = text.length;
    this.send(text, this.offset);
  }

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
