/** The fields of an active session that decide its position. */
export interface ListedSession {
  kind: string;
  projectSlug: string;
  projectName?: string | null;
  taskId: string;
  state: string;
  needsInput?: boolean;
  /** ISO times, which can be sorted as texts. */
  startedAt?: string | null;
  updatedAt?: string | null;
}

export type SessionStatusGroup = "needs-you" | "running" | "waiting" | "idle";

export const sessionStatusOrder: readonly SessionStatusGroup[] = ["needs-you", "running", "waiting", "idle"];

export const sessionStatusLabels: Record<SessionStatusGroup, string> = {
  "needs-you": "Needs you",
  running: "Running",
  waiting: "Waiting",
  idle: "Paused / Disconnected",
};

export function sessionStatusGroup(state: string, needsInput: boolean | undefined): SessionStatusGroup {
  if (needsInput || state === "review") return "needs-you";
  return state === "running" || state === "waiting" ? state : "idle";
}

/** Returns a key that stays the same after a reload, so that a stored manual order can refer to the session. */
export function sessionKey(session: Pick<ListedSession, "kind" | "projectSlug" | "taskId">): string {
  return `${session.kind === "focus" ? "focus" : session.projectSlug}:${session.taskId}`;
}

export type SessionSortMode = "grouped" | "project" | "oldest" | "newest" | "manual";

export const sessionSortModes: readonly { value: SessionSortMode; label: string }[] = [
  { value: "grouped", label: "By status" },
  { value: "project", label: "By project" },
  { value: "oldest", label: "Oldest first" },
  { value: "newest", label: "Newest first" },
  { value: "manual", label: "Manual order" },
];

export function normalizeSortMode(value: string | null | undefined): SessionSortMode {
  return sessionSortModes.find((mode) => mode.value === value)?.value ?? "grouped";
}

/** The parts of a sort key, which are compared one after another. */
type SortKey = (string | number)[];

const startKey = (session: ListedSession) => session.startedAt || session.updatedAt || "";
const projectLabel = (session: ListedSession) => session.projectName?.trim() || session.projectSlug;
const statusOf = (session: ListedSession) => sessionStatusGroup(session.state, session.needsInput);

const byAge = (session: ListedSession): SortKey => [startKey(session)];
const byStatus = (session: ListedSession): SortKey => [
  sessionStatusOrder.indexOf(statusOf(session)),
  startKey(session),
];

/**
 * Returns the sessions in the mode's order. In a manual order, `dividerIndex` is the row of the first session that the
 * user hasn't sorted. Otherwise it is -1.
 */
export function orderSessions<Session extends ListedSession>(
  sessions: readonly Session[],
  mode: SessionSortMode,
  manualOrder: readonly string[] = [],
): { rows: Session[]; dividerIndex: number } {
  const sorted = (rows: readonly Session[], keyOf: (session: Session) => SortKey) =>
    [...rows].sort((a, b) => compare(keyOf(a), keyOf(b)) || sessionKey(a).localeCompare(sessionKey(b)));
  switch (mode) {
    case "grouped":
      return { rows: sorted(sessions, byStatus), dividerIndex: -1 };
    case "project":
      return { rows: sortByProject(sessions), dividerIndex: -1 };
    case "oldest":
      return { rows: sorted(sessions, byAge), dividerIndex: -1 };
    case "newest":
      return { rows: sorted(sessions, byAge).reverse(), dividerIndex: -1 };
    case "manual": {
      const placed = manualOrder.flatMap((key) => sessions.find((other) => sessionKey(other) === key) ?? []);
      const rest = sorted(
        sessions.filter((session) => !placed.includes(session)),
        byAge,
      );
      const isDivided = placed.length > 0 && rest.length > 0;
      return { rows: [...placed, ...rest], dividerIndex: isDivided ? placed.length : -1 };
    }
  }
}

function sortByProject<Session extends ListedSession>(sessions: readonly Session[]): Session[] {
  return [...sessions].sort(
    (a, b) =>
      projectLabel(a).localeCompare(projectLabel(b)) ||
      compare([a.projectSlug, startKey(a)], [b.projectSlug, startKey(b)]) ||
      sessionKey(a).localeCompare(sessionKey(b)),
  );
}

function compare(a: SortKey, b: SortKey): number {
  for (const [index, part] of a.entries()) {
    const other = b[index] ?? "";
    const order = typeof part === "number" ? part - Number(other) : part.localeCompare(`${other}`);
    if (order !== 0) return order;
  }
  return 0;
}

/** Returns the header above a row that starts a new group. Null for all other rows. */
export function sessionGroupHeader(
  mode: SessionSortMode,
  row: ListedSession,
  before: ListedSession | null | undefined,
): string | null {
  if (mode === "project") {
    return row.projectSlug === before?.projectSlug ? null : projectLabel(row);
  }
  if (mode !== "grouped" || (before && statusOf(before) === statusOf(row))) return null;
  return sessionStatusLabels[statusOf(row)];
}

/** Returns a copy of the list with one item moved. Positions outside of the list change nothing. */
export function moveInList<Item>(list: readonly Item[], from: number, to: number): Item[] {
  const moved = list.slice(from, from + 1);
  if (from < 0 || to < 0 || to >= list.length || moved.length === 0) return [...list];
  return list.toSpliced(from, 1).toSpliced(to, 0, ...moved);
}
