import { isAbsolute, join } from "node:path";
import type { FocusFileChange, FocusLiveEvent, FocusWatchEvent } from "../../../common/focus/live-events.js";
import { ConversationTail } from "../../agents/conversation/conversation-tail.js";
import type { ConversationEntry } from "../../agents/conversation/entry.js";
import { findTranscriptById } from "../../agents/conversation/find-conversation.js";
import { ActivityWatcher } from "../../agents/terminal/activity-watcher.js";
import type { ScreenActivity } from "../../agents/terminal/agent-screen.js";
import type { TerminalManager } from "../../agents/terminal/terminal-manager.js";
import { logFailure } from "../../lib/log.js";
import { firstUserPrompt } from "../snapshots/prompt-summary.js";
import type { SnapshotStore } from "../snapshots/snapshot-store.js";
import type { TurnLog } from "../snapshots/turn-log.js";
import { realPathOr } from "../watch/too-broad.js";
import { parseCopyNotice } from "./copy-notice.js";
import { touchedPaths } from "./touched-paths.js";

/** A turn that is being recorded. */
interface OpenTurn {
  /** The turn's number in the log, which is known once the folder has been recorded. */
  number: Promise<number>;
  prompt: string | null;
  /** Whether the agent has added to the known conversation during this turn. */
  hasWritten: boolean;
}

export type AgentTerminals = Pick<TerminalManager, "onDataLive" | "onExit" | "isAlive" | "screenText">;

export interface FollowedAgentParts {
  sessionId: string;
  terminalId: string;
  claudeSessionId?: string;
  realRoot: string;
  terminal: AgentTerminals;
  /** The snapshots of the folder that the agent was started in. The session may have another folder by now. */
  snapshots: SnapshotStore;
  log: TurnLog;
  /** Sends an event to the windows that show the session. */
  emit(event: FocusLiveEvent): void;
  /** Called when the agent may have started or stopped working, or works on other files. */
  changed(): void;
  /** Whether the user has just saved this file. That doesn't count as the agent's work. */
  isOwnWrite(path: string): boolean;
  copied(chars: number, to: "tmux" | "clipboard"): void;
  followConversation(): Promise<string | null>;
}

/** The agent prints all the time, so check its screen only this often. */
const CHECK_EVERY_MS = 300;
/**
 * Combines file events for this long. An agent may unpack an archive with thousands of files, and each change sends a
 * new list of locked files to every window.
 */
const GATHER_FILES_MS = 50;

/** Follows one agent: when it works, on which files, and what each turn changed in the folder. */
export class FollowedAgent {
  readonly realRoot: string;
  /** The files that the agent has worked on since it last started or stopped working. */
  readonly touched = new Set<string>();
  private transcript: ConversationTail;
  private readonly monitor: ActivityWatcher;
  private turnId = 0;
  private open: OpenTurn | null = null;
  /** Settles once everything has been recorded. */
  private records: Promise<unknown> = Promise.resolve();
  private copyNotice: string | null = null;
  private look: NodeJS.Timeout | null = null;
  private gathering: NodeJS.Timeout | null = null;
  private releaseOutput: () => void = () => undefined;
  private isOver = false;

  constructor(private readonly parts: FollowedAgentParts) {
    this.realRoot = parts.realRoot;
    this.transcript = this.tailOf(parts.claudeSessionId);
    this.monitor = new ActivityWatcher(parts.terminal, parts.terminalId, (state, turn) =>
      this.take(state, turn),
    );
  }

  get state(): ScreenActivity {
    return this.monitor.state;
  }

  get isWorking(): boolean {
    return !this.isOver && this.state === "working";
  }

  async start(): Promise<void> {
    // Skip the existing entries, because they aren't new work.
    await this.transcript.skipToEnd().catch(() => undefined);
    if (this.isOver) return;
    this.record(this.parts.log.closeOpen());
    const { terminal, terminalId } = this.parts;
    this.releaseOutput = terminal.onDataLive(
      terminalId,
      () => this.lookSoon(),
      () => undefined,
    );
    this.monitor.start();
  }

  /**
   * Stops following an agent that continues to run, for example when the server stops. Its turn stays open in the log.
   */
  letGo(): void {
    this.isOver = true;
    this.monitor.stop();
    this.releaseOutput();
    if (this.look) clearTimeout(this.look);
    if (this.gathering) clearTimeout(this.gathering);
  }

  /**
   * Call this when the agent has ended, or is being ended until `gone` settles. What it writes until then belongs to
   * its turn.
   */
  end(gone?: Promise<unknown>): void {
    const wasBusy = this.state !== "idle";
    this.letGo();
    this.endTurn(gone);
    void this.records.then(() => this.parts.snapshots.maintain());
    if (wasBusy) this.parts.emit({ kind: "turn", state: "idle", turnId: 0 });
  }

  /** Resolves once everything has been recorded. */
  async recorded(): Promise<void> {
    for (let last: unknown; last !== this.records; ) {
      last = this.records;
      await last;
    }
  }

  takeFileEvent(event: FocusWatchEvent): void {
    if (event.kind !== "fs" || !this.isWorking) return;
    const path = join(this.realRoot, event.path);
    if (this.parts.isOwnWrite(path)) return;
    this.touched.add(path);
    if (WRITES.includes(event.change)) this.parts.emit({ kind: "turnFile", path: event.path, at: event.at });
    this.gathering ??= setTimeout(() => {
      this.gathering = null;
      this.parts.changed();
    }, GATHER_FILES_MS).unref();
  }

  /** Reads what the agent has done since the last call. Returns true if it works on more files than before. */
  async readTranscript(): Promise<boolean> {
    const turn = this.open;
    const entries = await this.transcript.read().catch(() => []);
    if (entries.length === 0) return false;
    if (turn) turn.hasWritten = true;
    this.takePrompt(turn, entries);
    const paths = await Promise.all(
      touchedPaths(entries).map((path) => realPathOr(isAbsolute(path) ? path : join(this.realRoot, path))),
    );
    // Ignore these files if their turn has ended in the meantime, because another turn may have started.
    if (turn !== this.open || !this.isWorking) return false;
    const before = this.touched.size;
    for (const path of paths) this.touched.add(path);
    return this.touched.size > before;
  }

  private tailOf(claudeSessionId: string | undefined): ConversationTail {
    return new ConversationTail(() => findTranscriptById(claudeSessionId));
  }

  private take(state: ScreenActivity, turnId: number): void {
    if (this.isOver) return;
    this.touched.clear();
    const ended = this.open;
    if (state === "working" && turnId !== this.turnId) {
      this.turnId = turnId;
      this.beginTurn();
    }
    this.parts.emit({ kind: "turn", state, turnId });
    this.parts.changed();
    void this.readTranscript().then(async (hasMore) => {
      if (hasMore) this.parts.changed();
      if (state !== "idle") return;
      if (ended && !ended.hasWritten) await this.followConversation(ended);
      if (this.open === ended) this.endTurn();
    });
  }

  private beginTurn(): void {
    this.endTurn();
    const number = this.parts.log.begin({ kind: "turn" });
    this.open = { number, prompt: null, hasWritten: false };
    this.record(number);
  }

  private endTurn(gone?: Promise<unknown>): void {
    const turn = this.open;
    this.open = null;
    if (!turn) return;
    const end = () => this.parts.log.end(turn.number);
    this.record(gone ? gone.then(end, end) : end());
  }

  private takePrompt(turn: OpenTurn | null, entries: readonly ConversationEntry[]): void {
    // Take the last prompt. Commands before it, such as /model, were answered at once and started no turn.
    const prompt = turn && turn.prompt === null ? firstUserPrompt(entries.toReversed()) : null;
    if (!turn || prompt === null) return;
    turn.prompt = prompt;
    this.record(this.parts.log.setPrompt(turn.number, prompt));
  }

  /** Switches to the agent's new conversation, for example after /clear. Otherwise its turns would have no prompts. */
  private async followConversation(turn: OpenTurn): Promise<void> {
    const next = await this.parts.followConversation().catch(() => null);
    if (!next) return;
    this.transcript = this.tailOf(next);
    this.takePrompt(turn, await this.transcript.read().catch(() => []));
  }

  /**
   * Tells the open windows when a change to the turn log has been saved. Such changes don't wait for each other here,
   * because the log keeps their order, even if a turn ends before its start has been recorded.
   */
  private record(step: Promise<unknown>): void {
    const done = step.then(
      () => this.parts.emit({ kind: "turns" }),
      (error: unknown) => logFailure("focus", `a turn of ${this.parts.sessionId} was not recorded`, error),
    );
    this.records = Promise.all([this.records, done]);
  }

  private lookSoon(): void {
    this.look ??= setTimeout(() => {
      this.look = null;
      void this.lookAtScreen();
    }, CHECK_EVERY_MS).unref();
  }

  private async lookAtScreen(): Promise<void> {
    if (this.isOver) return;
    const notice = parseCopyNotice(this.parts.terminal.screenText(this.parts.terminalId));
    const key = notice && `${notice.chars} ${notice.to}`;
    // The notice stays on the screen for a while, so report it only once.
    if (notice && key !== this.copyNotice) this.parts.copied(notice.chars, notice.to);
    this.copyNotice = key;
    if (this.isWorking && (await this.readTranscript())) this.parts.changed();
  }
}

const WRITES: readonly FocusFileChange[] = ["add", "change"];
