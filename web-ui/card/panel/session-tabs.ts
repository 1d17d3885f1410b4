import { TRASH_COLUMN } from "../../../common/records/columns.js";
import type { Tone } from "../../kit/tone.js";
import type { ProjectCards, SessionMap } from "../../shell/project-records.js";
import { sessionStatusGroup, sessionStatusOrder } from "../../shell/session-order.js";
import { isShellId } from "../../shell/terminal/terminal-id.js";

type Session = Pick<SessionMap[string], "state" | "alive" | "needsInput" | "startedAt" | "updatedAt">;
type Sessions = Readonly<Record<string, Session>>;
type Card = Pick<NonNullable<ProjectCards>[number], "id" | "title" | "columnId">;

/** The states in which a session has a tab, because its agent is working or the user has to do something. */
const SHOWN_STATES = ["running", "review", "paused", "failed"];

const toneOfState: Record<string, Tone> = {
  running: "running",
  review: "review",
  failed: "blocked",
  completed: "done",
};

export interface SessionTab {
  taskId: string;
  title: string;
  /** The session's state in one or two words. */
  label: string;
  tone: Tone;
  isWorking: boolean;
  needsInput: boolean;
}

/**
 * Returns a tab for each card on the board whose session is in one of `SHOWN_STATES`. Sessions that need input come
 * first.
 */
export function sessionTabs(sessions: Sessions = {}, cards: readonly Card[] = []): SessionTab[] {
  const shown = cards.flatMap(({ id, title, columnId }) => {
    const session = Object.hasOwn(sessions, id) ? sessions[id] : undefined;
    // Cards in the trash keep their sessions in case they are restored. Their agents only still run if a colleague has
    // moved them there.
    if (columnId === TRASH_COLUMN && !session?.alive) return [];
    return session && SHOWN_STATES.includes(session.state) ? [{ id, title, session }] : [];
  });
  const rank = ({ state, needsInput }: Session) =>
    sessionStatusOrder.indexOf(sessionStatusGroup(state, needsInput));
  const age = ({ startedAt, updatedAt }: Session) => startedAt || updatedAt || "";
  shown.sort(
    (a, b) =>
      rank(a.session) - rank(b.session) || compare(age(a.session), age(b.session)) || compare(a.id, b.id),
  );
  return shown.map(({ id, title, session: { state, needsInput } }) => ({
    taskId: id,
    title: title || id,
    label: needsInput ? "needs input" : state,
    tone: needsInput ? "blocked" : (toneOfState[state] ?? "neutral"),
    isWorking: state === "running" && !needsInput,
    needsInput: needsInput === true,
  }));
}

const compare = (a: string, b: string) => (a < b ? -1 : a > b ? 1 : 0);

export interface PanelState {
  tabs: readonly Pick<SessionTab, "taskId">[];
  activeTerminal: string | null;
  /** Whether the active terminal belongs to a card in the trash whose agent has ended. */
  isTrashed: boolean;
  isExpanded: boolean;
}

/**
 * Returns the terminal that the panel should select by itself, and whether to collapse the panel. Null if nothing
 * should change. The panel never opens by itself, because the user didn't ask for it.
 */
export function nextSelection(
  { tabs, activeTerminal, isTrashed, isExpanded }: PanelState,
  tabsBefore: number,
  sessions: Sessions | undefined,
  shellId: string,
): { terminalId: string; folds: boolean } | null {
  const [first] = tabs;
  if (activeTerminal === null) return first ? { terminalId: first.taskId, folds: false } : null;
  const newest = tabs.at(-1);
  if (newest && tabs.length > tabsBefore && !isExpanded) return { terminalId: newest.taskId, folds: false };
  const state = isShellId(activeTerminal) ? undefined : sessions?.[activeTerminal]?.state;
  if (!isTrashed && (!state || SHOWN_STATES.includes(state))) return null;
  return first ? { terminalId: first.taskId, folds: false } : { terminalId: shellId, folds: isExpanded };
}
