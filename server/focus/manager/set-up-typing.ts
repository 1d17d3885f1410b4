import { typePromptsInOrder } from "../../agents/session/prompt-delivery.js";
import type { TerminalManager } from "../../agents/terminal/terminal-manager.js";
import { focusTerminalId } from "./terminal-ids.js";

/** Types what new agents are told first, and remembers whose agent did not get all of it. */
export class SetUpTyping {
  /** Counts each session's agents, so that what was meant for one of them never concerns the next. */
  private readonly generations = new Map<string, number>();
  private readonly sequencerWarnings = new Set<string>();

  constructor(private readonly terminals: TerminalManager) {}

  /** The session's agent was started, or has been ended. */
  bumpGen(sessionId: string): number {
    const generation = (this.generations.get(sessionId) ?? 0) + 1;
    this.generations.set(sessionId, generation);
    this.sequencerWarnings.delete(sessionId);
    return generation;
  }

  /** Types to the agent that runs now, whenever the lines are there. */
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
