import { wait } from "../../../lib/wait.js";
import type { TerminalManager } from "../../terminal/terminal-manager.js";
import { type AgentInput, brightTextInBox, readAgentInput } from "./agent-input.js";

export type PromptTerminals = Pick<
  TerminalManager,
  | "isAlive"
  | "getPid"
  | "screenText"
  | "brightText"
  | "handTyping"
  | "tailText"
  | "quietFor"
  | "write"
  | "paste"
  | "endScrolling"
  | "onDataLive"
>;

const TICK_MS = 250;

/**
 * Checks whether the input box contains text that a person hasn't sent yet. A prompt that is typed after it would be
 * sent together with it. A line for the shell always counts. For other text, two signs must agree, because an agent's
 * own suggestions look much like typed text.
 */
export function holdsUnsentText(
  terminals: Pick<PromptTerminals, "screenText" | "brightText" | "handTyping">,
  id: string,
): boolean {
  const screen = terminals.screenText(id);
  const { kind } = readAgentInput(screen);
  if (kind === "shell") return true;
  if (kind !== "box" || !terminals.handTyping(id).isUnsent) return false;
  return brightTextInBox(screen, terminals.brightText(id)) !== "";
}

/**
 * A terminal to type into. Notices if another terminal with the same id replaces it, because that one must not get the
 * text.
 */
export class TypingTerminal {
  readonly id: string;
  /** Stops watching for a replacement. */
  readonly release: () => void;
  private readonly terminals: PromptTerminals;
  private isReplaced = false;
  private input: AgentInput = { kind: "none" };
  private unchangedSince = Date.now();

  constructor(terminals: PromptTerminals, id: string) {
    this.terminals = terminals;
    this.id = id;
    this.release = terminals.onDataLive(
      id,
      () => undefined,
      () => {
        this.isReplaced = true;
      },
    );
  }

  get state(): "alive" | "ended" | "replaced" {
    if (this.isReplaced) return "replaced";
    return this.terminals.isAlive(this.id) ? "alive" : "ended";
  }

  get pid(): number | undefined {
    return this.terminals.getPid(this.id);
  }

  get screen(): string {
    return this.terminals.screenText(this.id);
  }

  get newestOutput(): string {
    return this.terminals.tailText(this.id, 2_000);
  }

  /** Returns what would receive keys now, and for how long that hasn't changed. */
  look(): { input: AgentInput; unchangedMs: number } {
    const input = readAgentInput(this.screen);
    if (JSON.stringify(input) !== JSON.stringify(this.input)) this.unchangedSince = Date.now();
    this.input = input;
    return { input, unchangedMs: Date.now() - this.unchangedSince };
  }

  get holdsUnsentText(): boolean {
    return holdsUnsentText(this.terminals, this.id);
  }

  /** Increases whenever a person types into this terminal. */
  get typedByHand(): number {
    return this.terminals.handTyping(this.id).count;
  }

  isQuietFor(ms: number): boolean {
    return this.terminals.quietFor(this.id, ms);
  }

  nextTick(): Promise<void> {
    return wait(TICK_MS, { unref: true });
  }

  /** Ends scrolling in tmux. While a person scrolls back, tmux gets the keys, and the screen doesn't change. */
  endScrolling(): Promise<void> {
    return this.terminals.endScrolling(this.id);
  }

  write(text: string): void {
    this.terminals.write(this.id, text);
  }

  paste(text: string): Promise<void> {
    return this.terminals.paste(this.id, text);
  }
}
