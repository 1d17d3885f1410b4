import { squeezed } from "./agent-input.js";

/** How much of a text has to fit for it to be the same one. */
const FITTING_CHARACTERS = 16;
/** Stands in the box in place of a long paste. */
const PLACEHOLDER = squeezed("[Pasted text");

/** A prompt as the agent's input box may show it: whole, its end, its beginning, or a placeholder. */
export class PromptInBox {
  private readonly prompt: string;
  private readonly lineBreaks: number;

  constructor(prompt: string) {
    this.prompt = squeezed(prompt);
    this.lineBreaks = prompt.split("\n").length - 1;
  }

  /** Whether all of it has arrived there, perhaps behind other words. `text` can also be what was last drawn. */
  hasArrived(text: string): boolean {
    const shown = squeezed(text);
    return shown.includes(this.prompt.slice(-FITTING_CHARACTERS)) || shown.includes(PLACEHOLDER);
  }

  /** Whether the box begins with some of it, so that it was not sent. */
  isStillIn(box: string): boolean {
    const shown = squeezed(box).replace(/…$/, "");
    if (shown.startsWith(PLACEHOLDER)) return true;
    // A word or two may be a suggestion of the agent's own.
    if (shown.length < FITTING_CHARACTERS) {
      return shown !== "" && (this.prompt.startsWith(shown) || this.prompt.endsWith(shown));
    }
    return this.prompt.includes(shown.slice(0, FITTING_CHARACTERS));
  }

  /** Whether the box holds it and nothing else, as after a crash between typing and Enter. */
  fills(box: string): boolean {
    const [placeholder, lines = 0] = /^\[Pasted text #\d+(?: \+(\d+) lines?)?\]$/.exec(box) ?? [];
    if (placeholder) return Number(lines) === this.lineBreaks;
    const shown = squeezed(box);
    if (shown.endsWith("…"))
      return this.prompt.startsWith(shown.slice(0, -1)) && shown.length > FITTING_CHARACTERS;
    return shown === this.prompt || (shown.length >= FITTING_CHARACTERS && this.prompt.endsWith(shown));
  }
}
