import { TRASH_COLUMN } from "../../../common/records/columns.js";
import type { Tone } from "../../kit/tone.js";
import type { ProjectCards, SessionMap } from "../../shell/project-records.js";
import { sessionStatusGroup, sessionStatusOrder } from "../../shell/session-order.js";
import { isShellId } from "../../shell/terminal/terminal-id.js";

type Session = Pick<SessionMap[string], "state" | "needsInput" | "startedAt" | "updatedAt">;
type Sessions = Readonly<Record<string, Session>>;
type Card = Pick<NonNullable<ProjectCards>[number], "id" | "title" | "columnId">;

/** Their agent is at work, or somebody has to see to it. */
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
  /** Its state in one word or two. */
  label: string;
  tone: Tone;
  isWorking: boolean;
  needsInput: boolean;
}

/** A tab for each card on the board whose session matters now. What waits for the user comes first. */
export function sessionTabs(sessions: Sessions = {}, cards: readonly Card[] = []): SessionTab[] {
  const shown = cards.flatMap(({ id, title, columnId }) => {
    // Its session waits there in case the card is taken out again.
    if (columnId === TRASH_COLUMN) return [];
    const session = Object.hasOwn(sessions, id) ? sessions[id] : undefined;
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

export interface PanelPlace {
  tabs: readonly Pick<SessionTab, "taskId">[];
  activeTerminal: string | null;
  /** The card of the active terminal is in the trash. */
  isTrashed: boolean;
  isExpanded: boolean;
}

/** Where the panel goes by itself. Null: it stays. Nobody asked for it, so it never opens by itself. */
export function nextSelection(
  { tabs, activeTerminal, isTrashed, isExpanded }: PanelPlace,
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
