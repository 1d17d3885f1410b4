import { isModifier, lastPress } from "./last-press.js";

/** How a terminal uses the keyboard. */
export type KeyboardUse =
  | "none"
  /** The user came by keyboard, and may only be on the way to the next control. */
  | "passing"
  /** All keys go to the program. */
  | "typing";

type KeyPress = Pick<KeyboardEvent, "type" | "key" | "code" | "repeat">;

/**
 * A user who reaches a terminal by keyboard may only be passing it. Until they type something there, Tab moves on to
 * the next control. If Tab went to the program instead, an Enter that was meant for the next control would confirm what
 * an agent is asking about. After the first other key or a click, the program gets Tab as well.
 */
export class PassingBy {
  private isPassing = false;
  /**
   * Whether the user may only be passing when the terminal next gets the focus: it wasn't used yet, or the user left it
   * by keyboard. Stays false if a dialog took the focus, because the user is still working here after answering it.
   */
  private isNew = true;
  private hasFocus = false;
  private readonly pressed = new Set<string>();

  constructor(private readonly onChange: (use: KeyboardUse) => void) {}

  /** Call this when the terminal gets the focus. `from` is null if the whole window got it back. */
  arrive(from: EventTarget | null): void {
    this.pressed.clear();
    const press = lastPress();
    if (this.isNew || (from && press === "tab")) this.isPassing = press !== "pointer";
    this.isNew = false;
    this.hasFocus = true;
    this.tell();
  }

  /** Call this when the terminal loses the focus, for whatever reason. */
  lose(): void {
    this.hasFocus = false;
    this.tell();
  }

  /** Call this when the user leaves the terminal with Tab, or with the key for leaving. */
  leave(): void {
    this.isNew = true;
  }

  /** Call this when the user has typed, pasted or clicked something. */
  stay(): void {
    if (!this.isPassing) return;
    this.isPassing = false;
    this.tell();
  }

  /**
   * Returns what a key does in the terminal: "typed" goes to the program, "goes on" moves to the next control. "held"
   * was already pressed before the terminal had the focus, and does nothing until it is pressed again.
   */
  meaningOf({ type, key, code, repeat }: KeyPress): "held" | "goes on" | "typed" {
    if (type !== "keydown") return "typed";
    if (!repeat) this.pressed.add(code);
    else if (!this.pressed.has(code)) return "held";
    if (key === "Tab" && this.isPassing) return "goes on";
    if (!isModifier(key)) this.stay();
    return "typed";
  }

  private tell(): void {
    // Before the first press, shows no hint. It would cover a part of the terminal after each reload, even for users of
    // the mouse.
    const isTold = this.isPassing && lastPress() !== "none";
    this.onChange(!this.hasFocus ? "none" : isTold ? "passing" : "typing");
  }
}
