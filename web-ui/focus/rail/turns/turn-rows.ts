import type { ChangedPath, FocusTurn } from "../../../../common/focus/snapshots.js";
import type { FocusSession } from "../../../../common/records/focus-session.js";
import { localDateString, localTimeString } from "../../../../common/time/clock.js";
import { counted } from "../../../kit/counted.js";
import type { RpcInputs, RpcOutputs } from "../../../kit/rpc.js";

export interface SnapshotRef {
  turn: number;
  at: "start" | "end";
}

export interface TurnRow {
  n: number;
  kind: FocusTurn["kind"];
  title: string;
  prompt: string | null;
  when: string;
  /** How long the turn took. Null while it is running. */
  took: string | null;
  /** How many files were modified (M), added (A) and deleted (D). Null if unknown. */
  counts: Record<ChangedPath["status"], number> | null;
  files: readonly ChangedPath[];
  /** The states before and after the turn, to which the folder can be restored. Null if they weren't recorded. */
  before: SnapshotRef | null;
  after: SnapshotRef | null;
}

/** Returns the newest turn first. */
export function turnRows(turns: readonly FocusTurn[], now: Date): TurnRow[] {
  const row = (turn: FocusTurn): TurnRow => {
    const { n, kind, startedAt, endedAt, restoredTo, files, prompt } = turn;
    const isRestored = typeof restoredTo === "object";
    return {
      n,
      kind,
      title: isRestored ? `Restored to ${snapshotLabel(restoredTo, turns, now)}` : `Turn ${n}`,
      prompt: kind === "turn" ? prompt : null,
      when: whenText(new Date(startedAt), now),
      took: endedAt === null ? null : durationText(Date.parse(endedAt) - Date.parse(startedAt)),
      counts: files && { M: countOf(files, "M"), A: countOf(files, "A"), D: countOf(files, "D") },
      files: files ?? [],
      before: turn.start ? { turn: n, at: "start" } : null,
      after: turn.end ? { turn: n, at: "end" } : null,
    };
  };
  return turns.map(row).reverse();
}

function countOf(files: readonly ChangedPath[], status: ChangedPath["status"]): number {
  return files.filter((file) => file.status === status).length;
}

/**
 * Names a recorded state, such as "before turn 4". A restore is named by its time, because users don't know its number.
 */
export function snapshotLabel(
  { turn, at }: SnapshotRef,
  turns: readonly FocusTurn[],
  now = new Date(),
): string {
  const restore = turns.find(({ n, kind }) => n === turn && kind === "restore");
  const name = restore ? `the restore of ${whenText(new Date(restore.startedAt), now)}` : `turn ${turn}`;
  return `${at === "start" ? "before" : "after"} ${name}`;
}

const MONTHS = ["Jan", "Feb", "Mar", "Apr", "May", "Jun", "Jul", "Aug", "Sep", "Oct", "Nov", "Dec"];

function whenText(date: Date, now: Date): string {
  const time = localTimeString(date);
  if (localDateString(date) === localDateString(now)) return time;
  return `${MONTHS[date.getMonth()]} ${String(date.getDate()).padStart(2, "0")} ${time}`;
}

export function durationText(ms: number): string {
  const seconds = Math.max(0, Math.round(ms / 1000));
  if (seconds < 60) return `${seconds}s`;
  if (seconds < 3_600) return `${Math.floor(seconds / 60)}m ${seconds % 60}s`;
  return `${Math.floor(seconds / 3_600)}h ${Math.floor((seconds % 3_600) / 60)}m`;
}

const MAX_NAMED = 5;
const verbs = { M: "is rewritten", A: "is deleted", D: "comes back" };

/** Names the files that a restore keeps although the older state doesn't contain them. Empty if there are none. */
export function staysSentence(paths: readonly ChangedPath[]): string {
  const names = paths.filter(({ stays }) => stays).map(({ path }) => path);
  if (names.length === 0) return "";
  const more = names.length > MAX_NAMED ? ` and ${names.length - MAX_NAMED} more` : "";
  const [were, stay] = names.length === 1 ? ["was", "stays"] : ["were", "stay"];
  return `${names.slice(0, MAX_NAMED).join(", ")}${more} ${were} there before, though not recorded, and ${stay}.`;
}

/** Describes what a restore would do. */
export function restoreQuestion(
  paths: readonly ChangedPath[],
  label: string,
): { title: string; confirmLabel: string; message: string } {
  const files = paths.filter(({ stays }) => !stays);
  const undone = /^before (the restore .*)/.exec(label)?.[1];
  const stays = staysSentence(paths);
  const named = files.slice(0, MAX_NAMED).map(({ path, status }) => `${path} ${verbs[status]}`);
  const more = files.length - named.length;
  return {
    title: undone ? `Undo ${undone}?` : `Restore ${counted(files.length, "file")} to ${label}?`,
    confirmLabel: undone ? "Undo the restore" : "Restore",
    message:
      `${named.join(", ")}${more > 0 ? `, and ${more} more` : ""}. ${stays && `${stays} `}Ignored files, node_modules and .git stay as they ` +
      "are. What the folder holds now stays on the timeline, so you can undo this.",
  };
}

export type ReviewModel = RpcInputs["focus"]["review"]["reviewTurn"]["model"];

export function reviewModelChoices({
  localLlm,
}: Pick<FocusSession, "localLlm">): { model: ReviewModel; label: string }[] {
  const [address, local] = [localLlm?.baseUrl.trim() ?? "", localLlm?.model.trim()];
  // Shows the host, because a colleague's template can contain a model with any name, and the model receives the
  // changes of the turn.
  const host = URL.canParse(address) ? new URL(address).host : address;
  return [
    { model: "haiku", label: "Haiku" },
    { model: "sonnet", label: "Sonnet" },
    { model: "opus", label: "Opus" },
    ...(host && local ? [{ model: "local" as const, label: `${local} at ${host}` }] : []),
  ];
}

type ReviewResult = Pick<RpcOutputs["focus"]["review"]["reviewTurn"], "found" | "added" | "skipped">;

export function reviewResultText(label: string, n: number, { found, added, skipped }: ReviewResult): string {
  if (found === 0 && skipped > 0)
    return `${label} found ${counted(skipped, "issue")} in turn ${n}, but wrote nothing that can be read.`;
  if (found === 0) return `${label} found nothing to fix in turn ${n}.`;
  const issues = `${label} found ${counted(found, "issue")} in turn ${n}`;
  if (added === 0) return `${issues}, but none could be placed on its lines.`;
  const comments = `${counted(added, "comment is", "comments are")} in the Review tray (Changes tab)`;
  const rest = skipped === 0 ? "." : `, and ${skipped} could not be placed on its lines.`;
  return `${issues}: ${comments}${rest}`;
}
