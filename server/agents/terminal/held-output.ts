/**
 * A piece of output as it arrived. This must be a class. If object literals from one line of code survive a garbage
 * collection, V8 creates all later ones among its old objects, where their text stays in memory until the next full
 * collection.
 */
export class OutputPiece {
  constructor(
    readonly text: string,
    /** How many characters at the end belong to a sequence that continues in the next piece. */
    readonly unfinished: number,
    /** Called when the piece has been read. */
    readonly then?: () => void,
  ) {}
}

/**
 * Above this size, check whether some text can be dropped. This is rather small, because text that is kept for long
 * costs more memory than its own size.
 */
const FIRST_CHECK_CHARS = 1_500_000;
const CHECK_AGAIN_AFTER = 1.6;

/**
 * Matches control characters other than tabs, bells and line ends. Listing the allowed characters makes this test twice
 * as fast.
 */
const OTHER_CONTROLS = /[^\x07\t\n\r\x1b -~\xa0-\uffff]/;
/** Matches sequences other than colours and clearing a line, such as cursor moves, modes, queries and titles. */
const OTHER_SEQUENCES = /\x1b(?!\[[\d;:]*(?:[mK]|$)|$)/;

/** Checks whether a text only fills one line after another. It must not start in the middle of a sequence. */
export function onlyFillsLines(text: string): boolean {
  return !OTHER_CONTROLS.test(text) && !(text.includes("\x1b") && OTHER_SEQUENCES.test(text));
}

/**
 * Output that waits to be read. Most of a flood scrolls out of the history before anybody could see it, so it needn't
 * be read at all.
 */
export class HeldOutput {
  private lines: OutputPiece[] = [];
  /** The first piece that does more than fill lines, and all pieces after it. */
  private others: OutputPiece[] = [];
  private enough = FIRST_CHECK_CHARS;
  length = 0;

  /** Whether there is so much text that it's worth checking whether some can be dropped. */
  get isLong(): boolean {
    return this.length > this.enough;
  }

  add(piece: OutputPiece, fillsLines: boolean): void {
    const list = fillsLines && this.others.length === 0 ? this.lines : this.others;
    list.push(piece);
    this.length += piece.text.length;
  }

  pieces(): OutputPiece[] {
    return [...this.lines, ...this.others];
  }

  /**
   * Drops the text that is followed by at least this many line ends, but keeps its colours. Returns how many characters
   * were dropped.
   */
  forgetAbove(lines: number): number {
    const forgotten = this.cutAbove(lines);
    this.length -= forgotten;
    this.enough = Math.max(FIRST_CHECK_CHARS, this.length * CHECK_AGAIN_AFTER);
    return forgotten;
  }

  private cutAbove(lines: number): number {
    const cut = this.findCut(lines);
    if (!cut) return 0;
    const { piece, index, at } = cut;
    const gone = [...this.lines.slice(0, index).map(({ text }) => text), piece.text.slice(0, at)];
    const length = gone.reduce((sum, text) => sum + text.length, 0);
    const colors = new OutputPiece(colorsAtEnd(gone), 0);
    const rest = new OutputPiece(piece.text.slice(at), piece.unfinished, piece.then);
    this.lines = [colors, rest, ...this.lines.slice(index + 1)];
    return length - colors.text.length;
  }

  /**
   * Finds a place to cut after a complete line end, where the cursor is in the first column in any case. Null if there
   * is none.
   */
  private findCut(lines: number): { piece: OutputPiece; index: number; at: number } | null {
    let ends = 0;
    for (let index = this.lines.length - 1; index >= 0; index--) {
      const piece = this.lines[index];
      if (!piece) return null;
      const end = ends >= lines ? piece.text.lastIndexOf("\r\n") : -1;
      if (end !== -1) return { piece, index, at: end + 2 };
      ends += countLineEnds(piece.text);
    }
    return null;
  }
}

function countLineEnds(text: string): number {
  let count = 0;
  for (let at = text.indexOf("\n"); at !== -1; at = text.indexOf("\n", at + 1)) count += 1;
  return count;
}

/**
 * Returns the colour sequences that still apply after some pieces of output. A sequence without values resets all
 * earlier ones.
 */
function colorsAtEnd(pieces: readonly string[]): string {
  if (!pieces.some((piece) => piece.includes("\x1b"))) return "";
  const text = pieces.join("");
  const from = Math.max(0, text.lastIndexOf("\x1b[m"), text.lastIndexOf("\x1b[0m"));
  return (text.slice(from).match(/\x1b\[[\d;:]*m/g) ?? []).join("");
}
