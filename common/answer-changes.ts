import { isObject, type JsonObject } from "./json.js";

/*
 * Open windows ask for the same lists every few seconds. Whoever asks names the answer that it has, and gets what has
 * changed since.
 */

/** In a request: the name of the answer that the page has to this call; empty for a first one. */
export const KNOWN_ANSWER = "plenara-known-answer";
/** In a response: how to call its answer. With `KNOWN_ANSWER`, it holds only what that one lacks. */
export const ANSWER_NAME = "plenara-answer-name";

/** Members of the known list, so many from a place on, or new ones. */
type Run = [from: number, count: number] | { added: unknown[] };

export type AnswerChanges = { runs: Run[] } | { set: JsonObject; gone: string[] };

/** An answer as it was told: what is not frozen may change where it is. */
export function asTold(answer: unknown): unknown {
  if (Object.isFrozen(answer)) return answer;
  if (Array.isArray(answer)) return answer.map(asTold);
  if (!isObject(answer) || "toJSON" in answer) return answer;
  return Object.fromEntries(Object.entries(answer).map(([key, value]) => [key, asTold(value)]));
}

/** What an answer has that the told one lacks. Null where nothing of that can stay. */
export function changesOf(before: unknown, after: unknown): AnswerChanges | null {
  if (Array.isArray(before) && Array.isArray(after)) return { runs: runsOf(before, after) };
  return isObject(before) && isObject(after) ? memberChanges(before, after) : null;
}

/** The very same object where nothing has changed, and the same members where some have. */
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
  const places = new Map(before.map((member, at) => [nameOf(member, at), at]));
  /** Mostly where it was. */
  const placeOf = (member: unknown, at: number) => {
    if (at < before.length && isSame(before[at], member)) return at;
    const place = places.get(nameOf(member, at));
    return place !== undefined && place !== at && isSame(before[place], member) ? place : null;
  };
  const runs: Run[] = [];
  for (const [at, member] of after.entries()) {
    const place = placeOf(member, at);
    const last = runs.at(-1);
    if (place === null) {
      if (last && "added" in last) last.added.push(member);
      else runs.push({ added: [member] });
    } else if (Array.isArray(last) && last[0] + last[1] === place) last[1] += 1;
    else runs.push([place, 1]);
  }
  return runs;
}

/** By which a member is found again, wherever it stands by now. */
function nameOf(member: unknown, at: number): unknown {
  if (isObject(member)) return member.id ?? member.cardId ?? member.taskId ?? at;
  return Array.isArray(member) ? at : member;
}

function memberChanges(before: JsonObject, after: JsonObject): AnswerChanges | null {
  const keys = keysOf(after);
  const known = keysOf(before);
  const gone = known.filter((key) => !Object.hasOwn(after, key) || after[key] === undefined);
  const left = gone.length > 0 ? known.filter((key) => !gone.includes(key)) : known;
  // New members come last on the other side.
  if (left.some((key, at) => key !== keys[at])) return null;
  const set = keys.filter((key, at) => at >= left.length || !isSame(before[key], after[key]));
  return { set: Object.fromEntries(set.map((key) => [key, after[key]])), gone };
}

/** Of the members that JSON has. */
function keysOf(value: JsonObject): string[] {
  return Object.keys(value).filter((key) => value[key] !== undefined);
}

function isSame(one: unknown, other: unknown): boolean {
  if (one === other) return Object.isFrozen(one);
  if (Array.isArray(one) && Array.isArray(other)) {
    return one.length === other.length && one.every((member, at) => isSame(member, other[at]));
  }
  // What says itself how it is written may say anything.
  if (!isObject(one) || !isObject(other) || "toJSON" in one) return false;
  const keys = Object.keys(one);
  return (
    keys.length === Object.keys(other).length &&
    keys.every((key) => Object.hasOwn(other, key) && isSame(one[key], other[key]))
  );
}
