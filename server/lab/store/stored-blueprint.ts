import { z } from "zod";
import { isObject } from "../../../common/json.js";
import { type Blueprint, blueprintSchema, designIdSchema } from "../../../common/records/blueprint.js";
import { UnreadableFileError } from "../../store/json-file.js";

/**
 * The steps of each board, oldest first. A step is only validated when it is used, because the steps make up most of
 * the file.
 */
export type StoredHistory = Readonly<Record<string, readonly unknown[]>>;

export interface StoredBlueprint extends Omit<Blueprint, "undo" | "redo"> {
  undo: StoredHistory;
  redo: StoredHistory;
}

const history = z.record(designIdSchema, z.array(z.unknown())).default({});
const storedBlueprintSchema = blueprintSchema.extend({ undo: history, redo: history });

/**
 * Validates a stored blueprint, and adds fields that are missing in older files. Throws if it is invalid, so that it
 * never counts as empty.
 */
export function checkStored(value: unknown, path: string): StoredBlueprint {
  const { data } = storedBlueprintSchema.safeParse(value);
  if (!data) throw new UnreadableFileError(path);
  return data;
}

/**
 * Returns a blueprint with empty steps in its history, because callers only count them, and the whole history takes
 * megabytes.
 */
export function outlineOf(blueprint: StoredBlueprint): Blueprint {
  return { ...blueprint, undo: countable(blueprint.undo), redo: countable(blueprint.redo) };
}

function countable(history: StoredHistory): Blueprint["undo"] {
  const outline = (step: unknown) => ({
    board: { nodes: [], edges: [] },
    pruned: {},
    at: isObject(step) && typeof step.at === "string" ? step.at : "",
  });
  return Object.fromEntries(Object.entries(history).map(([key, steps]) => [key, steps.map(outline)]));
}

/**
 * Returns the `updatedAt` for the next change. It must be unique for each state, even if changes follow quickly or the
 * clock was set back.
 */
export function nextStamp({ updatedAt }: Pick<Blueprint, "updatedAt">): string {
  const last = Date.parse(updatedAt);
  return new Date(Math.max(Date.now(), Number.isNaN(last) ? 0 : last + 1)).toISOString();
}

/**
 * Whether a caller knows the current boards. `stamp` is the `updatedAt` that they have read. Later changes to the queue
 * of proposals don't matter.
 */
export function isCurrent({ updatedAt, changedAt = updatedAt }: Blueprint | StoredBlueprint, stamp: string) {
  return stamp === updatedAt || (stamp >= changedAt && stamp < updatedAt);
}
