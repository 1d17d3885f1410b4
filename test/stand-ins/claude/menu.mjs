import { bright, dim } from "./screen.mjs";
import { wrap } from "./text-width.mjs";

/** @typedef {{ label: string, detail?: string }} Option */
/** @typedef {{ index: number, label: string }} Choice */

const FREE_TEXT = /^(?:type something|tell claude what|chat about this)|tell claude what to do/i;

/** A question on the screen. The user answers with a number, or with the arrow keys and Enter. */
export class Menu {
  cursor = 0;

  /**
   * @param {object} facts
   * @param {string} facts.question
   * @param {Option[]} facts.options an option "---" is a line between the others
   * @param {boolean} [facts.numbered]
   * @param {string[]} [facts.above] lines before the question
   * @param {string} [facts.footer]
   * @param {boolean} [facts.typed] false if the user can't type their own answer
   */
  constructor({
    question,
    options,
    numbered = true,
    typed = true,
    above = [],
    footer = "Enter to select · ↑/↓ to navigate · Esc to cancel",
  }) {
    this.question = question;
    this.rows = options;
    this.options = options.filter((option) => option.label !== "---");
    this.numbered = numbered;
    this.above = above;
    this.footer = footer;
    this.typed = typed;
  }

  /** @param {Choice} choice */
  wantsText({ label }) {
    return this.typed && FREE_TEXT.test(label);
  }

  /**
   * @param {import("./keys.mjs").Input} input
   * @returns {Choice | "cancelled" | null} null if the user hasn't chosen yet
   */
  take({ type, text }) {
    if (type === "paste") return null;
    if (type === "text") {
      for (const character of text) {
        const index = this.numbered ? Number(character) - 1 : -1;
        if (index >= 0 && index < this.options.length) return this.#choice(index);
        if (character === "j") this.#move(1);
        if (character === "k") this.#move(-1);
      }
      return null;
    }
    if (text === "enter") return this.#choice(this.cursor);
    if (text === "escape" || text === "ctrl-c") return "cancelled";
    if (text === "down" || text === "ctrl-n") this.#move(1);
    if (text === "up" || text === "ctrl-p") this.#move(-1);
    return null;
  }

  /** @param {number} index */
  #choice(index) {
    return { index, label: this.options[index]?.label ?? "" };
  }

  /** @param {number} step */
  #move(step) {
    this.cursor = (this.cursor + step + this.options.length) % this.options.length;
  }

  /** @param {number} width */
  lines(width) {
    const digits = String(this.options.length).length;
    let number = 0;
    const options = this.rows.flatMap((option) => {
      if (option.label === "---") return ["─".repeat(width)];
      const chosen = number === this.cursor;
      number += 1;
      // Aligns the labels, even if some numbers have two digits.
      const mark = this.numbered ? `${number}. `.padEnd(digits + 2) : "";
      const indent = " ".repeat(3 + mark.length);
      const [first = "", ...more] = wrap(option.label, width - indent.length);
      const details = option.detail ? wrap(option.detail, width - indent.length - 2) : [];
      const head = ` ${chosen ? "❯" : " "} ${mark}${first}`;
      return [
        chosen ? bright(head) : head,
        ...more.map((row) => indent + row),
        ...details.map((row) => dim(`${indent}${row}`)),
      ];
    });
    const above = this.above.flatMap((row) => {
      const indent = row.slice(0, row.length - row.trimStart().length);
      return wrap(row.trimStart(), width - 1 - indent.length).map((piece) => indent + piece);
    });
    const question = wrap(this.question, width - 1).map((row) => ` ${row}`);
    return ["─".repeat(width), ...above, ...question, "", ...options, "", dim(` ${this.footer}`)];
  }
}
