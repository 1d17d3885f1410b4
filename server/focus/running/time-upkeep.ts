import type { FocusSession } from "../../../common/records/focus-session.js";
import { isFresh } from "../../lib/fresh.js";
import type { ManagerParts } from "../manager/needs.js";

const EVERY_MS = 30_000;

type Parts = Pick<ManagerParts, "store" | "cards" | "isClosing">;

/** Whether a session runs, as far as that can be said: while it starts or ends nobody knows. */
type RunState = (session: FocusSession) => "running" | "over" | "changing";

/** What the upkeep does for all sessions, each at most twice a minute. */
export class FocusUpkeep {
  private readonly timeEntryRefreshedAt = new Map<string, number>();
  private readonly cardSweepAt = new Map<string, number>();
  private listing: Promise<FocusSession[]> | undefined;

  constructor(
    private readonly parts: Parts,
    private readonly stateOf: RunState,
  ) {}

  /** Extends the time entries of sessions that run and closes those of the others. */
  async refreshTimeEntries(now = Date.now()): Promise<void> {
    const { store } = this.parts;
    for (const session of await this.list()) {
      if (session.activeTimeEntryId === null) continue;
      const state = this.stateNow(session);
      if (state === "over") {
        this.timeEntryRefreshedAt.delete(session.id);
        await store.releaseActiveEntry(session.id).catch(() => undefined);
      } else if (state === "running" && isDue(this.timeEntryRefreshedAt, session.id, now)) {
        await store.refreshTimeEntry(session.id).catch(() => undefined);
      }
    }
  }

  /** Takes cards out of In Progress whose session doesn't run, and sees to those of the others. */
  async sweepTrackedCards(now = Date.now()): Promise<void> {
    const { store, cards } = this.parts;
    for (const session of await this.list()) {
      const state = this.stateNow(session);
      if (!session.cardLink || state === "changing") continue;
      if (!isDue(this.cardSweepAt, session.id, now)) continue;
      if (state === "running") void cards.followTrackedCard(session);
      else
        void cards.demoteTrackedCard(session, async () => {
          const current = await store.get(session.id);
          return current !== null && this.stateNow(current) === "over";
        });
    }
  }

  forget(sessionId: string): void {
    this.timeEntryRefreshedAt.delete(sessionId);
  }

  /** Both go over all sessions at the same time, and each look at hundreds of files counts. */
  private list(): Promise<FocusSession[]> {
    this.listing ??= this.parts.store.list().finally(() => {
      this.listing = undefined;
    });
    return this.listing;
  }

  /** Agents that have lost their terminal because the server stops go on without it. */
  private stateNow(session: FocusSession): ReturnType<RunState> {
    return this.parts.isClosing() ? "changing" : this.stateOf(session);
  }
}

function isDue(last: Map<string, number>, id: string, now: number): boolean {
  if (isFresh(last.get(id) ?? Number.NEGATIVE_INFINITY, EVERY_MS, now)) return false;
  last.set(id, now);
  return true;
}
