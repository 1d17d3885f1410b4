import type { BrainLoadCounts, BrainRun, RunDetail } from "../../../../common/records/brain-load.js";
import { dayTimeText } from "../../../shell/dates.js";
import { brainActionLabels } from "../labels.js";

/** Describes a run in a line such as "Mar 4, 06:00 · 12 sent · 3 created". */
export function runLine({ startedAt, status, counts }: BrainRun): string {
  const facts = [
    `${counts?.sentToLlm ?? 0} sent`,
    counts && counts.created > 0 && `${counts.created} created`,
    counts && counts.updated > 0 && `${counts.updated} updated`,
    counts && counts.failed.length > 0 && `${counts.failed.length} failed`,
    (status === "undone" || status === "running") && status,
  ];
  return [dayTimeText(startedAt), ...facts.filter(Boolean)].join(" · ");
}

export const newestFirst = (runs: readonly BrainRun[]) =>
  runs.toSorted((one, other) => (one.startedAt < other.startedAt ? 1 : -1));

/**
 * Returns the newest run that can be undone. If the cloud doesn't say what a run did, assumes that it has written
 * something.
 */
export function runToUndo(mine: readonly BrainRun[]): BrainRun | undefined {
  return newestFirst(mine).find(({ status, counts }) => {
    const hasWritten = !counts || counts.created + counts.updated + counts.superseded > 0;
    return hasWritten && status !== "undone" && status !== "running";
  });
}

/**
 * Returns what happened to a run's facts, such as "3 added" or "1 blocked". Counts the facts in `items` if they come
 * from the brain's log, otherwise uses the run's own counts.
 */
export function runFactCounts(
  { fromBrain, items }: Pick<RunDetail, "fromBrain" | "items">,
  counts: BrainLoadCounts | null,
): string[] {
  const facts = items.flatMap((item) => item.facts);
  const count = (action: string) => facts.filter((fact) => fact.action === action).length;
  const blocked = count("blocked");
  const dropped = Object.values(counts?.dropped ?? {}).reduce((sum, number) => sum + number, 0);
  const sums = fromBrain
    ? {
        added: count("added"),
        updated: count("updated"),
        replaced: count("replaced"),
        known: count("known"),
        refused: count("refused"),
        blocked,
      }
    : {
        added: counts?.created ?? 0,
        updated: counts?.updated ?? 0,
        replaced: counts?.superseded ?? 0,
        known: (counts?.noop ?? 0) - blocked,
        refused: dropped,
        blocked,
      };
  const words = (["added", "updated", "replaced", "known", "refused", "blocked"] as const).flatMap(
    (action) =>
      sums[action] > 0 ? [`${sums[action].toLocaleString()} ${brainActionLabels[action].toLowerCase()}`] : [],
  );
  const failed = counts?.failed.length ?? 0;
  return failed > 0 ? [...words, `${failed} failed`] : words;
}
