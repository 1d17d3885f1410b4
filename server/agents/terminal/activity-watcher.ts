import { isFresh } from "../../lib/fresh.js";
import { type ScreenActivity, ScreenReader } from "./agent-screen.js";
import type { TerminalManager } from "./terminal-manager.js";

const CHECK_PERIOD_MS = 1_000;
const CHECK_AFTER_OUTPUT_MS = 100;
/**
 * An agent must look idle for this long before its turn counts as finished, because it may look idle for a moment
 * between two steps.
 */
const SETTLE_MS = 1_000;

/** `interval` and `timeout` start a timer, and return a function that stops it. */
export interface WatcherClock {
  now(): number;
  interval(task: () => void, ms: number): () => void;
  timeout(task: () => void, ms: number): () => void;
}

const realClock: WatcherClock = {
  now: Date.now,
  interval(task, ms) {
    const timer = setInterval(task, ms).unref();
    return () => clearInterval(timer);
  },
  timeout(task, ms) {
    const timer = setTimeout(task, ms).unref();
    return () => clearTimeout(timer);
  },
};

type WatchedTerminals = Pick<TerminalManager, "onDataLive" | "onExit" | "isAlive" | "screenText">;

/**
 * Follows an agent's screen and counts its turns. A turn lasts from the first work until the agent is idle, including
 * questions.
 */
export class ActivityWatcher {
  private current: ScreenActivity = "idle";
  private turn = 0;
  private isInTurn = false;
  private isStopped = false;
  private lastOutput: number;
  /** If the screen no longer shows work: what it shows instead, and since when. This only counts after `SETTLE_MS`. */
  private settling: { state: ScreenActivity; since: number } | null = null;
  private readonly reader = new ScreenReader();
  private endPendingCheck: (() => void) | null = null;
  private endChecks: () => void = () => undefined;
  private unsubscribe: () => void = () => undefined;

  constructor(
    private readonly terminals: WatchedTerminals,
    private readonly terminalId: string,
    private readonly onChange: (state: ScreenActivity, turn: number) => void,
    private readonly clock: WatcherClock = realClock,
  ) {
    this.lastOutput = clock.now();
  }

  get state(): ScreenActivity {
    return this.current;
  }

  start(): void {
    this.unsubscribe = this.terminals.onDataLive(
      this.terminalId,
      () => this.noteOutput(),
      () => undefined,
    );
    this.terminals.onExit(this.terminalId, () => {
      this.take("idle");
      this.stop();
    });
    this.endChecks = this.clock.interval(() => this.check(), CHECK_PERIOD_MS);
    this.check();
  }

  check(): void {
    if (this.isStopped) return;
    if (!this.terminals.isAlive(this.terminalId)) {
      this.take("idle");
      return;
    }
    const now = this.clock.now();
    const seen = this.reader.activity(this.terminals.screenText(this.terminalId), now - this.lastOutput);
    if (this.current !== "working" || seen === "working") {
      this.settling = null;
      this.take(seen);
      return;
    }
    if (this.settling?.state !== seen) this.settling = { state: seen, since: now };
    if (isFresh(this.settling.since, SETTLE_MS, now)) return;
    this.settling = null;
    this.take(seen);
  }

  stop(): void {
    this.isStopped = true;
    this.endChecks();
    this.endPendingCheck?.();
    this.unsubscribe();
  }

  private noteOutput(): void {
    this.lastOutput = this.clock.now();
    if (this.isStopped || this.endPendingCheck) return;
    this.endPendingCheck = this.clock.timeout(() => {
      this.endPendingCheck = null;
      this.check();
    }, CHECK_AFTER_OUTPUT_MS);
  }

  private take(state: ScreenActivity): void {
    if (this.isStopped || state === this.current) return;
    this.current = state;
    if (state === "idle") this.isInTurn = false;
    if (state === "working" && !this.isInTurn) {
      this.isInTurn = true;
      this.turn += 1;
    }
    this.onChange(state, this.turn);
  }
}
