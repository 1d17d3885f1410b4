/**
 * A piece of output as it came. Not an object literal: where those of one place outlive a collection, V8 makes all later
 * ones among its old objects at once. There each keeps its text until the next full collection, long after it is done.
 */
export class OutputPiece {
  constructor(
    readonly text: string,
    /** How many characters at its end belong to a sequence that goes on in the next piece. */
    readonly unfinished: number,
    /** Called when it has been read. */
    readonly then?: () => void,
  ) {}
}

/** Rather soon, since what is kept for long costs more memory than its own. */
const FIRST_LOOK_CHARS = 1_500_000;
const LOOK_AGAIN_AFTER = 1.6;

/** All but text, tabs, bells and ends of line. Named by what is allowed, which is tested in half the time. */
const OTHER_CONTROLS = /[^\x07\t\n\r\x1b -~\xa0-\uffff]/;
/** All but colours and clearing a line: moves, modes, questions, titles. */
const OTHER_SEQUENCES = /\x1b(?!\[[\d;:]*(?:[mK]|$)|$)/;

/** Whether a text does nothing but fill one line after another. It has to begin with a whole sequence. */
export function onlyFillsLines(text: string): boolean {
  return !OTHER_CONTROLS.test(text) && !(text.includes("\x1b") && OTHER_SEQUENCES.test(text));
}

/**
 * Output that waits to be read. In a flood most of it scrolls out of the history before anybody could see it, and then
 * need not be read at all.
 */
export class HeldOutput {
  private lines: OutputPiece[] = [];
  /** From the first piece on that does more than fill lines. */
  private others: OutputPiece[] = [];
  private enough = FIRST_LOOK_CHARS;
  length = 0;

  /** Whether there may be much to forget again. */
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

  /** Forgets what has at least so many ends of line behind it, all but the colours. Gives how much that was. */
  forgetAbove(lines: number): number {
    const forgotten = this.cutAbove(lines);
    this.length -= forgotten;
    this.enough = Math.max(FIRST_LOOK_CHARS, this.length * LOOK_AGAIN_AFTER);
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

  /** Behind a whole end of line, where the cursor stands in the first column whatever came before. */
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

/** The colour sequences that still count behind some pieces of output; one without values takes back all before it. */
function colorsAtEnd(pieces: readonly string[]): string {
  if (!pieces.some((piece) => piece.includes("\x1b"))) return "";
  const text = pieces.join("");
  const from = Math.max(0, text.lastIndexOf("\x1b[m"), text.lastIndexOf("\x1b[0m"));
  return (text.slice(from).match(/\x1b\[[\d;:]*m/g) ?? []).join("");
}
