/** The server closes a connection that sends a longer message than it takes. */
const MAX_PIECE_CHARS = 65_536;

/** Cuts a long text for the way to the server, never inside a character: its halves would arrive as "�". */
export function inputPieces(text: string): string[] {
  const pieces: string[] = [];
  for (let start = 0; start < text.length; ) {
    let end = Math.min(start + MAX_PIECE_CHARS, text.length);
    if (end < text.length && isFirstHalf(text.charCodeAt(end - 1))) end -= 1;
    pieces.push(text.slice(start, end));
    start = end;
  }
  return pieces;
}

/**
 * Pasted text without control characters, but for tabs and line breaks: after a hidden end-of-paste mark the rest
 * would run as if it were typed.
 */
export function cleanPastedText(text: string): string {
  return text.replace(/[\x00-\x08\x0b\x0c\x0e-\x1f\x7f-\x9f]/g, "");
}

/** Later than this, nobody expects any more that what they typed still arrives. */
export const MAX_HOLD_MS = 3_000;

/** What is typed while there is no way to the program: kept in order for a moment, then dropped as a whole. */
export class HeldKeys {
  private texts: string[] = [];
  private since = 0;

  constructor(
    private readonly onDropped: () => void,
    private readonly now: () => number = Date.now,
  ) {}

  add(text: string): void {
    this.dropOld();
    if (this.texts.length === 0) this.since = this.now();
    this.texts.push(text);
  }

  take(): string[] {
    this.dropOld();
    const { texts } = this;
    this.texts = [];
    return texts;
  }

  private dropOld(): void {
    if (this.texts.length === 0 || this.now() - this.since < MAX_HOLD_MS) return;
    this.texts = [];
    this.onDropped();
  }
}

function isFirstHalf(code: number): boolean {
  return code >= 0xd800 && code <= 0xdbff;
}
