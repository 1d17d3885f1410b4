import { withoutSequences } from "./escape-sequences.js";

const PASTE_BEGINS = "\u001b[200~";
const PASTE_ENDS = "\u001b[201~";
const PASTE = /\u001b\[200~[\s\S]*?(?:\u001b\[201~|$)/g;
/** Matches Enter with Shift or after a backslash, which adds a line break and sends nothing. */
const LINE_BREAK = /\u001b\r|\\\r/g;
const LETTERS = /[^\x00-\x1f\x7f]/;

/** Follows what a person types into a terminal, to know whether some of it hasn't been sent yet. */
export class HandTyping {
  /** Increases whenever a person types text. */
  count: number;
  private countAtEnter = 0;
  private isPasting = false;
  private endsInBackslash = false;

  /**
   * `isKnown` is false if another server had the terminal before. We can't know what was typed there, so we assume
   * unsent text.
   */
  constructor({ isKnown }: { isKnown: boolean }) {
    this.count = isKnown ? 0 : 1;
  }

  get isUnsent(): boolean {
    return this.count > this.countAtEnter;
  }

  /**
   * Takes in what a person types. `answers` means that the program is asking something, so Enter doesn't send what was
   * typed before.
   */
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
