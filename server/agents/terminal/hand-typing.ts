import { withoutSequences } from "./escape-sequences.js";

const PASTE_BEGINS = "\u001b[200~";
const PASTE_ENDS = "\u001b[201~";
const PASTE = /\u001b\[200~[\s\S]*?(?:\u001b\[201~|$)/g;
/** Enter with Shift, or behind a backslash: a line break, and nothing is sent. */
const LINE_BREAK = /\u001b\r|\\\r/g;
const LETTERS = /[^\x00-\x1f\x7f]/;

/** What a person types into a terminal, as far as it tells whether some of it was not sent yet. */
export class HandTyping {
  /** Grows whenever a person types. */
  count: number;
  private countAtEnter = 0;
  private isPasting = false;
  private endsInBackslash = false;

  /** What was typed into a program while another server had its terminal, nobody knows. */
  constructor({ isKnown }: { isKnown: boolean }) {
    this.count = isKnown ? 0 : 1;
  }

  get isUnsent(): boolean {
    return this.count > this.countAtEnter;
  }

  /** With `answers` the program asks something, and Enter leaves alone what was typed before. */
  take(typed: string, answers: boolean): void {
    const text = `${this.isPasting ? PASTE_BEGINS : ""}${this.endsInBackslash ? "\\" : ""}${typed}`;
    this.isPasting = text.lastIndexOf(PASTE_BEGINS) > text.lastIndexOf(PASTE_ENDS);
    this.endsInBackslash = typed.endsWith("\\");
    const keys = withoutSequences(text.replace(PASTE, "x").replace(LINE_BREAK, "x"));
    if (LETTERS.test(keys)) this.count += 1;
    const enter = keys.lastIndexOf("\r");
    if (enter >= 0 && !answers && !LETTERS.test(keys.slice(enter))) this.sent();
  }

  sent(): void {
    this.countAtEnter = this.count;
  }
}
