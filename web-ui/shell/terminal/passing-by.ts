import { isModifier, lastPress } from "./last-press.js";

/** How a terminal has the keyboard. */
export type KeyboardUse =
  | "none"
  /** Somebody came with the keys, and may only be on the way to what lies behind it. */
  | "passing"
  /** All keys go to the program. */
  | "typing";

type KeyPress = Pick<KeyboardEvent, "type" | "key" | "code" | "repeat">;

/**
 * Who comes to a terminal with the keys is still on the way: until they type something in it, Tab goes on to the next
 * control. Otherwise Enter, meant for that, would let an agent do what it has only asked about. From the first other key
 * on, and after a click, Tab belongs to the program as well.
 */
export class PassingBy {
  private isPassing = false;
  /** Nobody has been there yet, or they left it by a key. Somebody who only saw to a dialog is still at work here. */
  private isNew = true;
  private hasFocus = false;
  private readonly pressed = new Set<string>();

  constructor(private readonly onChange: (use: KeyboardUse) => void) {}

  /** `from` is missing when the whole window got the focus back. */
  arrive(from: EventTarget | null): void {
    this.pressed.clear();
    const press = lastPress();
    if (this.isNew || (from && press === "tab")) this.isPassing = press !== "pointer";
    this.isNew = false;
    this.hasFocus = true;
    this.tell();
  }

  /** The focus went, for whatever reason. */
  lose(): void {
    this.hasFocus = false;
    this.tell();
  }

  /** By Tab or the key for it. */
  leave(): void {
    this.isNew = true;
  }

  /** Something was typed, pasted or clicked. */
  stay(): void {
    if (!this.isPassing) return;
    this.isPassing = false;
    this.tell();
  }

  /** What a key means here: "held" was down before the terminal had the keyboard, and does nothing until it is pressed anew. */
  meaningOf({ type, key, code, repeat }: KeyPress): "held" | "goes on" | "typed" {
    if (type !== "keydown") return "typed";
    if (!repeat) this.pressed.add(code);
    else if (!this.pressed.has(code)) return "held";
    if (key === "Tab" && this.isPassing) return "goes on";
    if (!isModifier(key)) this.stay();
    return "typed";
  }

  private tell(): void {
    // What is said to somebody who passes by would lie over the terminal after each reload, also for a hand on the mouse.
    const isTold = this.isPassing && lastPress() !== "none";
    this.onChange(!this.hasFocus ? "none" : isTold ? "passing" : "typing");
  }
}
