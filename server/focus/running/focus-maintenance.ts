import type { FocusSession } from "../../../common/records/focus-session.js";
import { isFresh } from "../../lib/fresh.js";
import type { ManagerParts } from "../manager/needs.js";
import { focusTerminalId } from "../manager/terminal-ids.js";

const EVERY_MS = 30_000;

type Parts = Pick<ManagerParts, "store" | "cards" | "isClosing"> & {
  terminal: Pick<ManagerParts["terminal"], "isWorking">;
};

/** Returns whether a session is running. "changing" while it is being started or ended. */
type RunState = (session: FocusSession) => "running" | "over" | "changing";

/** Regularly updates the time entries and cards of all sessions, each at most twice a minute. */
export class FocusMaintenance {
  private readonly cardSweepAt = new Map<string, number>();
  private listing: Promise<FocusSession[]> | undefined;

  constructor(
    private readonly parts: Parts,
    private readonly stateOf: RunState,
  ) {}

  /** Extends the time entries of sessions whose agent is working, and closes those of ended sessions. */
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

  /** Extends the session's time while its agent is idle. Call this when the user reads or types in the session. */
  async noteUser(sessionId: string, now = Date.now()): Promise<void> {
    const session = await this.parts.store.get(sessionId);
    if (!session || session.activeTimeEntryId === null || this.stateNow(session) !== "running") return;
    await this.extendTimeEntry(session, now);
  }

  private async extendTimeEntry(session: FocusSession, now: number): Promise<void> {
    const { end } = session.timeEntries.find(({ id }) => id === session.activeTimeEntryId) ?? {};
    if (!end || !isFresh(Date.parse(end), EVERY_MS, now)) await this.parts.store.refreshTimeEntry(session.id);
  }

  /**
   * Moves the cards of ended sessions out of In Progress. For running sessions, makes sure that the board still shows
   * their work on the card.
   */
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

  /**
   * Returns all sessions. Two maintenance steps need them at the same time, so they share one read of hundreds of
   * files.
   */
  private list(): Promise<FocusSession[]> {
    this.listing ??= this.parts.store.list().finally(() => {
      this.listing = undefined;
    });
    return this.listing;
  }

  /**
   * Returns "changing" while the server is stopping, because all sessions then seem to have ended: their agents have
   * lost their terminals, but continue to run.
   */
  private stateNow(session: FocusSession): ReturnType<RunState> {
    return this.parts.isClosing() ? "changing" : this.stateOf(session);
  }
}

function isDue(last: Map<string, number>, id: string, now: number): boolean {
  if (isFresh(last.get(id) ?? Number.NEGATIVE_INFINITY, EVERY_MS, now)) return false;
  last.set(id, now);
  return true;
}
