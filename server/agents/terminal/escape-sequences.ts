/**
 * Matches a complete escape sequence: a control sequence, a string that is sent to the terminal, or a short sequence.
 */
const SEQUENCE =
  /\x1b(?:\[[0-?]*[ -/]*[@-~]|\][^\x07\x1b]*(?:\x07|\x1b\\)|[P^_X][^\x1b]*\x1b\\|[ -/]+[0-~]|[0-OQ-WYZ\\`-~])/;
const SEQUENCE_HERE = new RegExp(SEQUENCE, "y");
const SEQUENCES = new RegExp(SEQUENCE, "g");

/** Checks whether a piece of output shows any text. It doesn't if it only moves the cursor or changes modes. */
export function hasVisibleText(chunk: string): boolean {
  for (let at = 0; at < chunk.length; ) {
    const code = chunk.charCodeAt(at);
    if (code === 0x1b) {
      SEQUENCE_HERE.lastIndex = at;
      if (!SEQUENCE_HERE.test(chunk)) return !isUnfinished(chunk.slice(at));
      at = SEQUENCE_HERE.lastIndex;
    } else if (code > 0x20 && code !== 0x7f && code !== 0xa0) return true;
    else at += 1;
  }
  return false;
}

/** Matches a sequence whose last character hasn't arrived yet. */
const UNFINISHED = /^\x1b(?:[ -/]*|\[[^@-~\x18\x1a]*|\][^\x07]*|[P^_X][\s\S]*)$/;

function isUnfinished(text: string): boolean {
  return UNFINISHED.test(text);
}

/** Counts after each piece of output how many characters at its end belong to an unfinished sequence. */
export class SequenceFollower {
  /** The unfinished sequence, or only the start of a long string. */
  unfinished = "";
  length = 0;

  follow(chunk: string): number {
    const text = this.unfinished + chunk;
    // Most pieces of a flood contain no escape character, and `includes` finds that out much faster than `lastIndexOf`.
    const start = text.includes("\x1b") ? text.lastIndexOf("\x1b") : -1;
    const rest = start === -1 ? "" : text.slice(start);
    if (!rest || !isUnfinished(rest)) {
      this.unfinished = "";
      this.length = 0;
      return 0;
    }
    this.length = start === 0 && this.unfinished ? this.length + chunk.length : rest.length;
    // Only keep the start of a long string, because its content isn't needed to find its end.
    this.unfinished = /^\x1b[\]P^_X]/.test(rest) ? rest.slice(0, 2) : rest;
    return this.length;
  }
}

export const withoutSequences = (text: string) => text.replace(SEQUENCES, "");

/**
 * Removes escape sequences and control characters. A sequence that is cut off at either end of the output leaves some
 * characters.
 */
export function plainText(output: string): string {
  return withoutSequences(output).replace(/[\x00-\x08\x0b-\x1f\x7f-\x9f]/g, "");
}

/**
 * Removes commands that write to the clipboard. Otherwise a user who only views saved output would lose what they have
 * copied.
 */
export function withoutClipboardWrites(output: string): string {
  // Stop at any escape character, because the page's terminal also ends such a command there.
  return output.replace(/\x1b\]52;[^\x07\x1b]*(?:\x07|\x1b\\)?/g, "");
}
