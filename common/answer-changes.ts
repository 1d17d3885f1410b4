import { isObject, type JsonObject } from "./json.js";

/*
 * Open windows request the same lists every few seconds. Each request names the answer that the page already has, and
 * the server sends only what has changed since.
 */

/** Request header with the name of the answer that the page already has. Empty if it has none. */
export const KNOWN_ANSWER = "plenara-known-answer";
/**
 * Response header with the name of the new answer. If the response also has `KNOWN_ANSWER`, its body only has the
 * changes since that answer.
 */
export const ANSWER_NAME = "plenara-answer-name";

/** Part of a list: `count` members of the known list starting at `from`, or new members. */
type Run = [from: number, count: number] | { added: unknown[] };

export type AnswerChanges = { runs: Run[] } | { set: JsonObject; gone: string[] };

/**
 * Copies an answer, so that later changes to its objects can be noticed. Frozen objects can't change and aren't copied.
 */
export function snapshotAnswer(answer: unknown): unknown {
  if (Object.isFrozen(answer)) return answer;
  if (Array.isArray(answer)) return answer.map(snapshotAnswer);
  if (!isObject(answer) || "toJSON" in answer) return answer;
  return Object.fromEntries(Object.entries(answer).map(([key, value]) => [key, snapshotAnswer(value)]));
}

/** Returns what has changed between two answers. Null if the whole new answer has to be sent. */
export function changesOf(before: unknown, after: unknown): AnswerChanges | null {
  if (Array.isArray(before) && Array.isArray(after)) return { runs: runsOf(before, after) };
  return isObject(before) && isObject(after) ? memberChanges(before, after) : null;
}

/**
 * Applies changes to the known answer. Returns the same object if nothing has changed, and reuses the objects of
 * unchanged members.
 */
export function withChanges(known: unknown, changes: AnswerChanges): unknown {
  if ("runs" in changes) {
    const list = Array.isArray(known) ? known : [];
    const [first, ...others] = changes.runs;
    if (Array.isArray(first) && first[1] === list.length && others.length === 0) return known;
    if (!first && list.length === 0) return known;
    return changes.runs.flatMap((run) =>
      Array.isArray(run) ? list.slice(run[0], run[0] + run[1]) : run.added,
    );
  }
  const { set, gone } = changes;
  if (gone.length === 0 && Object.keys(set).length === 0) return known;
  const left = Object.entries({ ...Object(known), ...set }).filter(([key]) => !gone.includes(key));
  return Object.fromEntries(left);
}

function runsOf(before: readonly unknown[], after: readonly unknown[]): Run[] {
  const positions = new Map(before.map((member, at) => [nameOf(member, at), at]));
  /**
   * Returns the position that a member had before. Null if it is new or has changed. Checks the same position first,
   * because most members don't move.
   */
  const positionOf = (member: unknown, at: number) => {
    if (at < before.length && isSame(before[at], member)) return at;
    const oldIndex = positions.get(nameOf(member, at));
    return oldIndex !== undefined && oldIndex !== at && isSame(before[oldIndex], member) ? oldIndex : null;
  };
  const runs: Run[] = [];
  for (const [at, member] of after.entries()) {
    const oldIndex = positionOf(member, at);
    const last = runs.at(-1);
    if (oldIndex === null) {
      if (last && "added" in last) last.added.push(member);
      else runs.push({ added: [member] });
    } else if (Array.isArray(last) && last[0] + last[1] === oldIndex) last[1] += 1;
    else runs.push([oldIndex, 1]);
  }
  return runs;
}

/**
 * Returns what identifies a member of a list, so that it is found after it has moved. An object without an id is only
 * found at its old position.
 */
function nameOf(member: unknown, at: number): unknown {
  if (isObject(member)) return member.id ?? member.cardId ?? member.taskId ?? at;
  return Array.isArray(member) ? at : member;
}

function memberChanges(before: JsonObject, after: JsonObject): AnswerChanges | null {
  const keys = keysOf(after);
  const known = keysOf(before);
  const gone = known.filter((key) => !Object.hasOwn(after, key) || after[key] === undefined);
  const left = gone.length > 0 ? known.filter((key) => !gone.includes(key)) : known;
  // If the order of the known keys has changed, the whole answer must be sent, because `withChanges` can only append
  // new keys.
  if (left.some((key, at) => key !== keys[at])) return null;
  const set = keys.filter((key, at) => at >= left.length || !isSame(before[key], after[key]));
  return { set: Object.fromEntries(set.map((key) => [key, after[key]])), gone };
}

/** Returns the keys that are sent, because JSON leaves out those with undefined values. */
function keysOf(value: JsonObject): string[] {
  return Object.keys(value).filter((key) => value[key] !== undefined);
}

function isSame(one: unknown, other: unknown): boolean {
  if (one === other) return Object.isFrozen(one);
  if (Array.isArray(one) && Array.isArray(other)) {
    return one.length === other.length && one.every((member, at) => isSame(member, other[at]));
  }
  // An object with `toJSON` could be sent as anything, so it always counts as changed.
  if (!isObject(one) || !isObject(other) || "toJSON" in one) return false;
  const keys = Object.keys(one);
  return (
    keys.length === Object.keys(other).length &&
    keys.every((key) => Object.hasOwn(other, key) && isSame(one[key], other[key]))
  );
}
