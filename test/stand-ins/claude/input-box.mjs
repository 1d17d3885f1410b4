import { faint } from "./screen.mjs";
import { wrap } from "./text-width.mjs";

/** The agent's input box: its text, its cursor, and pastes that are shown as placeholders. */
export class InputBox {
  /** A "!" in an empty box, typed or pasted, makes the following text a shell command. */
  isShell = false;
  text = "";
  cursor = 0;
  /** @type {Map<string, string>} */
  #pastes = new Map();
  #pasteCount = 0;

  /** @param {string} text */
  insert(text) {
    if (!this.isShell && this.text === "" && text.startsWith("!")) {
      this.isShell = true;
      return this.insert(text.slice(1));
    }
    this.text = this.text.slice(0, this.cursor) + text + this.text.slice(this.cursor);
    this.cursor += text.length;
  }

  /**
   * @param {string} text
   * @param {{ pasteCharacters: number, pasteLines: number }} limits beyond which a paste shows as a placeholder
   */
  paste(text, limits) {
    const breaks = text.split("\n").length - 1;
    if (text.length <= limits.pasteCharacters && breaks < limits.pasteLines) return this.insert(text);
    this.#pasteCount += 1;
    const placeholder = `[Pasted text #${this.#pasteCount}${breaks ? ` +${breaks} lines` : ""}]`;
    this.#pastes.set(placeholder, text);
    this.insert(placeholder);
  }

  clear() {
    this.text = "";
    this.cursor = 0;
    this.isShell = false;
  }

  /** Empties the box and returns the whole prompt. */
  take() {
    let prompt = this.text;
    for (const [placeholder, text] of this.#pastes) prompt = prompt.replace(placeholder, () => text);
    this.#pastes.clear();
    this.clear();
    return prompt.trim();
  }

  /** @param {string} key */
  press(key) {
    const before = this.text.slice(0, this.cursor);
    const after = this.text.slice(this.cursor);
    const lineStart = before.lastIndexOf("\n") + 1;
    const lineEnd = this.cursor + (after.includes("\n") ? after.indexOf("\n") : after.length);
    if (key === "backspace" && this.text === "") this.isShell = false;
    if (key === "newline") this.insert("\n");
    else if (key === "left") this.cursor = Math.max(0, this.cursor - 1);
    else if (key === "right") this.cursor = Math.min(this.text.length, this.cursor + 1);
    else if (key === "home" || key === "ctrl-a") this.cursor = lineStart;
    else if (key === "end" || key === "ctrl-e") this.cursor = lineEnd;
    else if (key === "backspace") this.#cut(this.cursor - lastCharacter(before).length, this.cursor);
    else if (key === "delete") this.#cut(this.cursor, this.cursor + ([...after][0]?.length ?? 0));
    else if (key === "ctrl-u") this.#cut(lineStart, this.cursor);
    else if (key === "ctrl-k") this.#cut(this.cursor, lineEnd);
    else if (key === "ctrl-w") this.#cut(before.search(/\S*\s*$/), this.cursor);
  }

  /**
   * @param {number} from
   * @param {number} to
   */
  #cut(from, to) {
    this.text = this.text.slice(0, from) + this.text.slice(to);
    this.cursor = from;
  }

  /**
   * Returns the rows between the two lines of the box. If the text has too many rows, returns the last ones.
   *
   * @param {number} width
   * @param {number} height
   * @param {string} arrow
   * @param {string} [suggestion] shown in an empty box
   */
  rows(width, height, arrow, suggestion) {
    const mark = this.isShell ? "!" : arrow;
    if (this.text === "" && !this.isShell && suggestion) return [`${mark} ${faint(suggestion)}`];
    const rows = this.text.split("\n").flatMap((line) => wrap(line, width - 3));
    return rows.slice(-height).map((row, at) => `${at === 0 ? mark : " "} ${row}`);
  }
}

/** @param {string} text */
function lastCharacter(text) {
  return [...text.slice(-2)].at(-1) ?? "";
}
