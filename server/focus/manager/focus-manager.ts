import type { FocusSession } from "../../../common/records/focus-session.js";
import { answerPrompt, currentPrompt } from "../../agents/terminal/answer-prompt.js";
import type { ScreenPrompt } from "../../agents/terminal/screen-prompt.js";
import { type ChatAnswer, type Chats, createChats } from "../chats/chats.js";
import { FocusMaintenance } from "../running/focus-maintenance.js";
import { composeInjectionText, injectText } from "../running/inject-text.js";
import { listPreviews, type PreviewPort } from "../running/previews.js";
import { busyShells, closeShell, liveShells, spawnShell } from "../running/shells.js";
import { type FocusUsage, FocusUsageTally } from "../running/usage-tally.js";
import { settleAfterRestart } from "./after-restart.js";
import { AgentLives } from "./agent-lives.js";
import { canResume, type FocusConversation, resumableConversations } from "./conversations.js";
import { endSession } from "./end-session.js";
import { FailedStarts } from "./failed-starts.js";
import type { FocusManagerNeeds, ManagerParts } from "./needs.js";
import { attachAgents } from "./reattach.js";
import { setUpOf } from "./set-up.js";
import { SetUpTyping } from "./set-up-typing.js";
import { type FocusStart, startSession } from "./start-agent.js";
import { focusTerminalId } from "./terminal-ids.js";
import { TrackedCards } from "./tracked-cards.js";

export type { FocusManagerNeeds } from "./needs.js";

/** Starts and ends the agents of sessions in Focus, with their shells, side chats and timers. */
export class FocusManager {
  private readonly parts: ManagerParts;
  private readonly lives = new AgentLives();
  private readonly maintenance: FocusMaintenance;
  private readonly usageTally = new FocusUsageTally();

  constructor(readonly needs: FocusManagerNeeds) {
    const { terminal, store, trackedCardOps } = needs;
    this.parts = {
      ...needs,
      cards: new TrackedCards(trackedCardOps),
      chats: createChats(store),
      setUp: new SetUpTyping(terminal),
      failedStarts: new FailedStarts(terminal),
    };
    this.maintenance = new FocusMaintenance(this.parts, (session) => {
      if (this.lives.isChanging(session.id)) return "changing";
      return this.isRunning(session) ? "running" : "over";
    });
  }

  /**
   * Starts the session and returns the id of its agent's terminal. The id is empty for a session with a local model.
   */
  async spawn(
    sessionId: string,
    mode: FocusStart["mode"],
    conversation?: string,
  ): Promise<{ terminalId: string }> {
    const start = (ended: AbortSignal) => startSession(this.parts, sessionId, { mode, conversation }, ended);
    return { terminalId: await this.lives.start(sessionId, start) };
  }

  kill(sessionId: string): Promise<void> {
    return this.lives.end(sessionId, () => endSession(this.parts, sessionId));
  }

  /** Ends the session and deletes all its data. */
  discard(sessionId: string): Promise<void> {
    const { live, store, terminal } = this.needs;
    return this.lives.end(sessionId, async () => {
      await endSession(this.parts, sessionId);
      await live.forget(sessionId);
      await store.delete(sessionId);
      await terminal.cleanBufferFromDisk(focusTerminalId(sessionId));
      this.usageTally.forget(sessionId);
      this.parts.failedStarts.forget(sessionId);
    });
  }

  /** Runs a change while the session can't be started or ended. */
  inTurn<T>(sessionId: string, change: () => Promise<T>): Promise<T> {
    return this.lives.start(sessionId, change);
  }

  /** Attaches to the agents that outlived the last server, and returns the ids of their sessions. */
  async reattach(): Promise<string[]> {
    const { store } = this.needs;
    const sessions = await store.list().catch(() => []);
    try {
      return await attachAgents(this.parts, sessions);
    } finally {
      await settleAfterRestart(store, sessions, (session) => this.isRunning(session));
    }
  }

  isRunning({ id, runtime, lastSpawnedAt }: FocusSession): boolean {
    return runtime === "local" ? lastSpawnedAt !== null : this.needs.terminal.isAlive(focusTerminalId(id));
  }

  canResume(session: FocusSession): Promise<boolean> {
    return canResume(session);
  }

  /** The conversations that the session can continue, latest first. */
  async conversations(sessionId: string): Promise<FocusConversation[]> {
    const session = await this.needs.store.get(sessionId);
    return session ? resumableConversations(session) : [];
  }

  /** The texts that would be typed into a new agent of the session. */
  async setUpTexts(sessionId: string): Promise<string[]> {
    const session = await this.needs.store.get(sessionId);
    return session ? (await setUpOf(this.parts, session)).texts : [];
  }

  /** The last output of the session's agent if it ended before it was ready; null otherwise. */
  startFailure(sessionId: string): string | null {
    return this.parts.failedStarts.reasonOf(sessionId);
  }

  usage(session: FocusSession): Promise<FocusUsage | null> {
    return this.usageTally.read(session);
  }

  /** Whether the session's agent may not have got all its setup texts. */
  sequencerTimedOut(sessionId: string): boolean {
    return this.parts.setUp.sequencerTimedOut(sessionId);
  }

  spawnShell(sessionId: string, n = 1): Promise<{ shellId: string; started: boolean }> {
    return spawnShell(this.needs, sessionId, n);
  }

  closeShell(sessionId: string, n: number): Promise<void> {
    return closeShell(this.needs.terminal, sessionId, n);
  }

  liveShells(sessionId: string): number[] {
    return liveShells(this.needs.terminal, sessionId);
  }

  busyShells(sessionId: string): Promise<number[]> {
    return busyShells(this.needs.terminal, sessionId);
  }

  /** The web pages that the session's programs serve. */
  previews(sessionId: string): Promise<PreviewPort[]> {
    return listPreviews(this.needs.terminal, sessionId);
  }

  currentPrompt(sessionId: string): ScreenPrompt | null {
    return currentPrompt(this.needs.terminal, focusTerminalId(sessionId));
  }

  answerPrompt(sessionId: string, menuId: string, index: number): Promise<{ freeText: boolean }> {
    return answerPrompt(this.needs.terminal, focusTerminalId(sessionId), menuId, index);
  }

  injectText(sessionId: string, text: string): Promise<void> {
    return injectText(this.needs.terminal, sessionId, text);
  }

  composeInjectionText(sessionId: string, body: string, images: readonly string[]): string {
    return composeInjectionText(sessionId, body, images);
  }

  get chats(): Pick<Chats, "childHistory" | "localHistory"> {
    return this.parts.chats;
  }

  childQuery(sessionId: string, childId: string, prompt: string): Promise<ChatAnswer> {
    return this.parts.chats.childQuery(sessionId, childId, prompt);
  }

  localChat(sessionId: string, message: string): Promise<ChatAnswer> {
    return this.parts.chats.localChat(sessionId, message);
  }

  abortChild(childId: string): void {
    this.parts.chats.abortChild(childId);
  }

  /** Call this after a side chat was removed, to stop its current question. */
  dropChild(childId: string): void {
    this.parts.chats.dropChild(childId);
  }

  refreshTimeEntries(): Promise<void> {
    return this.maintenance.refreshTimeEntries();
  }

  noteUser(sessionId: string): Promise<void> {
    return this.maintenance.noteUser(sessionId);
  }

  sweepTrackedCards(): Promise<void> {
    return this.maintenance.sweepTrackedCards();
  }
}
