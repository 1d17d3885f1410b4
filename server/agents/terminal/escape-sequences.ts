/** A whole control sequence, a string sent to the terminal with its end, or one of the short sequences. */
const SEQUENCE =
  /\x1b(?:\[[0-?]*[ -/]*[@-~]|\][^\x07\x1b]*(?:\x07|\x1b\\)|[P^_X][^\x1b]*\x1b\\|[ -/]+[0-~]|[0-OQ-WYZ\\`-~])/;
const SEQUENCE_HERE = new RegExp(SEQUENCE, "y");
const SEQUENCES = new RegExp(SEQUENCE, "g");

/** Whether a chunk of output shows anything: not for one that only moves the cursor or changes modes. */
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

/** What a sequence looks like before its last character has arrived. */
const UNFINISHED = /^\x1b(?:[ -/]*|\[[^@-~\x18\x1a]*|\][^\x07]*|[P^_X][\s\S]*)$/;

function isUnfinished(text: string): boolean {
  return UNFINISHED.test(text);
}

/** Knows after each chunk of a stream how many characters at its end belong to a sequence that still goes on. */
export class SequenceFollower {
  /** The unfinished sequence, of a long string only its beginning. */
  begun = "";
  length = 0;

  follow(chunk: string): number {
    const text = this.begun + chunk;
    // A flood has mostly none, which is known far sooner than where the last one is.
    const start = text.includes("\x1b") ? text.lastIndexOf("\x1b") : -1;
    const rest = start === -1 ? "" : text.slice(start);
    if (!rest || !isUnfinished(rest)) {
      this.begun = "";
      this.length = 0;
      return 0;
    }
    this.length = start === 0 && this.begun ? this.length + chunk.length : rest.length;
    // What a long string holds so far says nothing about its end.
    this.begun = /^\x1b[\]P^_X]/.test(rest) ? rest.slice(0, 2) : rest;
    return this.length;
  }
}

export const withoutSequences = (text: string) => text.replace(SEQUENCES, "");

/** Output as plain text. Sequences cut in half at its edges leave some of their characters. */
export function plainText(output: string): string {
  return withoutSequences(output).replace(/[\x00-\x08\x0b-\x1f\x7f-\x9f]/g, "");
}

/** Saved output must not write to the clipboard of whoever looks at it later. */
export function withoutClipboardWrites(output: string): string {
  // Any escape character ends it for the page's terminal.
  return output.replace(/\x1b\]52;[^\x07\x1b]*(?:\x07|\x1b\\)?/g, "");
}
