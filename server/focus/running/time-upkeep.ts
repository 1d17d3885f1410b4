import type { FocusSession } from "../../../common/records/focus-session.js";
import { isFresh } from "../../lib/fresh.js";
import type { ManagerParts } from "../manager/needs.js";
import { focusTerminalId } from "../manager/terminal-ids.js";

const EVERY_MS = 30_000;

type Parts = Pick<ManagerParts, "store" | "cards" | "isClosing"> & {
  terminal: Pick<ManagerParts["terminal"], "isWorking">;
};

/** Whether a session runs, as far as that can be said: while it starts or ends nobody knows. */
type RunState = (session: FocusSession) => "running" | "over" | "changing";

/** What the upkeep does for all sessions, each at most twice a minute. */
export class FocusUpkeep {
  private readonly cardSweepAt = new Map<string, number>();
  private listing: Promise<FocusSession[]> | undefined;

  constructor(
    private readonly parts: Parts,
    private readonly stateOf: RunState,
  ) {}

  /** Extends the time entries of sessions whose agent works, and closes those of sessions that are over. */
  async refreshTimeEntries(now = Date.now()): Promise<void> {
    const { store, terminal } = this.parts;
    for (const session of await this.list()) {
      if (session.activeTimeEntryId === null) continue;
      const state = this.stateNow(session);
      if (state === "over") {
        await store.releaseActiveEntry(session.id).catch(() => undefined);
      } else if (state === "running" && terminal.isWorking(focusTerminalId(session.id))) {
        await this.extendTimeEntry(session, now).catch(() => undefined);
      }
    }
  }

  /** For a user who reads or writes in the session while its agent rests. */
  async noteUser(sessionId: string, now = Date.now()): Promise<void> {
    const session = await this.parts.store.get(sessionId);
    if (!session || session.activeTimeEntryId === null || this.stateNow(session) !== "running") return;
    await this.extendTimeEntry(session, now);
  }

  private async extendTimeEntry(session: FocusSession, now: number): Promise<void> {
    const { end } = session.timeEntries.find(({ id }) => id === session.activeTimeEntryId) ?? {};
    if (!end || !isFresh(Date.parse(end), EVERY_MS, now)) await this.parts.store.refreshTimeEntry(session.id);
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
