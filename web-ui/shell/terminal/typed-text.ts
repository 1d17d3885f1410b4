/** The server closes a connection that sends a longer message. */
const MAX_PIECE_CHARS = 65_536;

/** Splits a long text into messages for the server, but never inside a character, whose halves would arrive as "�". */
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
 * Returns pasted text without control characters, except for tabs and line breaks. Otherwise a hidden end-of-paste mark
 * could make the text after it run as if the user had typed it.
 */
export function cleanPastedText(text: string): string {
  return text.replace(/[\x00-\x08\x0b\x0c\x0e-\x1f\x7f-\x9f]/g, "");
}

/** After this time, users no longer expect that what they typed will still arrive. */
export const MAX_HOLD_MS = 3_000;

/** Keeps what the user types while the program can't be reached, in order, and each key only for a moment. */
export class HeldKeys {
  private keys: { text: string; at: number }[] = [];

  constructor(
    private readonly onDropped: () => void,
    private readonly now: () => number = Date.now,
  ) {}

  add(text: string): void {
    this.dropOld();
    this.keys.push({ text, at: this.now() });
  }

  take(): string[] {
    this.dropOld();
    const { keys } = this;
    this.keys = [];
    return keys.map(({ text }) => text);
  }

  private dropOld(): void {
    const now = this.now();
    const kept = this.keys.filter(({ at }) => now - at < MAX_HOLD_MS);
    if (kept.length < this.keys.length) this.onDropped();
    this.keys = kept;
  }
}

function isFirstHalf(code: number): boolean {
  return code >= 0xd800 && code <= 0xdbff;
}
