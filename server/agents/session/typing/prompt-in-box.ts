import { comparableText } from "./agent-input.js";

/** How many characters must match for a text in the input box to count as the prompt. */
const FITTING_CHARACTERS = 16;
/** The agent's input box shows this instead of a long text that was pasted. */
const PLACEHOLDER = comparableText("[Pasted text");

/** A prompt as the agent's input box may show it: whole, only its end, only its start, or as a placeholder. */
export class PromptInBox {
  private readonly prompt: string;
  private readonly lineBreaks: number;

  constructor(prompt: string) {
    this.prompt = comparableText(prompt);
    this.lineBreaks = prompt.split("\n").length - 1;
  }

  /**
   * Checks whether the whole prompt has arrived in the box, perhaps after other text. `text` is the text in the box, or
   * the newest output.
   */
  hasArrived(text: string): boolean {
    const shown = comparableText(text);
    return shown.includes(this.prompt.slice(-FITTING_CHARACTERS)) || shown.includes(PLACEHOLDER);
  }

  /** Checks whether the box starts with a part of the prompt, which means that it wasn't sent. */
  isStillIn(box: string): boolean {
    const shown = comparableText(box).replace(/…$/, "");
    if (shown.startsWith(PLACEHOLDER)) return true;
    // Compare a short text whole, because a word or two may also be the agent's own suggestion.
    if (shown.length < FITTING_CHARACTERS) {
      return shown !== "" && (this.prompt.startsWith(shown) || this.prompt.endsWith(shown));
    }
    return this.prompt.includes(shown.slice(0, FITTING_CHARACTERS));
  }

  /** Checks whether the box contains only the prompt, for example after a crash between typing and Enter. */
  fills(box: string): boolean {
    const [placeholder, lines = 0] = /^\[Pasted text #\d+(?: \+(\d+) lines?)?\]$/.exec(box) ?? [];
    if (placeholder) return Number(lines) === this.lineBreaks;
    const shown = comparableText(box);
    if (shown.endsWith("…"))
      return this.prompt.startsWith(shown.slice(0, -1)) && shown.length > FITTING_CHARACTERS;
    return shown === this.prompt || (shown.length >= FITTING_CHARACTERS && this.prompt.endsWith(shown));
  }
}
