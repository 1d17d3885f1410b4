import { z } from "zod";
import { isObject } from "../../../common/json.js";
import { type Blueprint, blueprintSchema, designIdSchema } from "../../../common/records/blueprint.js";
import { UnreadableFileError } from "../../store/json-file.js";

/** Each board's steps, the oldest first. One is checked when it is taken off: together they are most of the file. */
export type StoredHistory = Readonly<Record<string, readonly unknown[]>>;

export interface StoredBlueprint extends Omit<Blueprint, "undo" | "redo"> {
  undo: StoredHistory;
  redo: StoredHistory;
}

const history = z.record(designIdSchema, z.array(z.unknown())).default({});
const storedBlueprintSchema = blueprintSchema.extend({ undo: history, redo: history });

/** Fills in what older files lack. What is no blueprint is never taken for an empty one. */
export function checkStored(value: unknown, path: string): StoredBlueprint {
  const { data } = storedBlueprintSchema.safeParse(value);
  if (!data) throw new UnreadableFileError(path);
  return data;
}

/** As callers get it. Of the history they need only how many steps there are, and the whole of it is megabytes. */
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
 * The stamp of the next change. Stamps tell two states apart, so no two are the same, however quickly the changes come
 * and wherever the clock is set.
 */
export function nextStamp({ updatedAt }: Pick<Blueprint, "updatedAt">): string {
  const last = Date.parse(updatedAt);
  return new Date(Math.max(Date.now(), Number.isNaN(last) ? 0 : last + 1)).toISOString();
}

/** Whether somebody who knows a blueprint by this stamp knows its boards as they are. */
export function isCurrent({ updatedAt, changedAt = updatedAt }: Blueprint | StoredBlueprint, stamp: string) {
  return stamp === updatedAt || (stamp >= changedAt && stamp < updatedAt);
}
