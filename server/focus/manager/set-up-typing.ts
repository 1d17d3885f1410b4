import { typePromptsInOrder } from "../../agents/session/prompt-delivery.js";
import type { TerminalManager } from "../../agents/terminal/terminal-manager.js";
import { focusTerminalId } from "./terminal-ids.js";

/** Types the setup texts into new agents, and remembers the sessions whose agent didn't get all of them. */
export class SetUpTyping {
  /** Counts the agents of each session, so that texts for one agent never reach the next. */
  private readonly generations = new Map<string, number>();
  private readonly sequencerWarnings = new Set<string>();

  constructor(private readonly terminals: TerminalManager) {}

  /**
   * Call this when the session's agent was started or ended, so that no more texts for the agent before it are typed.
   */
  bumpGen(sessionId: string): number {
    const generation = (this.generations.get(sessionId) ?? 0) + 1;
    this.generations.set(sessionId, generation);
    this.sequencerWarnings.delete(sessionId);
    return generation;
  }

  /** Types the texts once they are ready, unless the session has another agent by then. */
  async type(sessionId: string, lines: Promise<readonly string[]>): Promise<void> {
    const generation = this.generations.get(sessionId);
    const isCurrent = () => this.generations.get(sessionId) === generation;
    const texts = await lines;
    if (!isCurrent()) return;
    const isTyped = await typePromptsInOrder(this.terminals, focusTerminalId(sessionId), texts);
    if (!isTyped && isCurrent()) this.sequencerWarnings.add(sessionId);
  }

  sequencerTimedOut(sessionId: string): boolean {
    return this.sequencerWarnings.has(sessionId);
  }
}
