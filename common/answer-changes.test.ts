/*
 * Checks that a page can rebuild a new answer from the one it knows plus the changes. Each table
 * row goes through `changesOf`, a JSON round trip and `withChanges`, and the result must match the
 * new answer. The other tests cover answers that can't be sent in parts, and objects that are
 * modified in place after a snapshot.
 */
import { expect, it } from "vitest";
import { type AnswerChanges, changesOf, snapshotAnswer, withChanges } from "./answer-changes.js";

const card = (id: string, title = id) => ({ id, title, tags: [{ name: "red" }] });
const [a, b, c] = [card("a"), card("b"), card("c")];

/**
 * Gives both sides objects of their own, because `isSame` counts an unfrozen object as changed if
 * both sides hold the very same one.
 */
const copy = <T>(value: T): T => JSON.parse(JSON.stringify(value));

// In the row with the moved one, the runs are `{ added: [d] }`, `[2, 1]` and `[0, 2]`: c comes
// from position 2, and a and b share a run because they were neighbours before.
it.each<[string, unknown, unknown, unknown[]]>([
  ["nothing", [a, b, c], [a, b, c], []],
  ["nothing of an empty list", [], [], []],
  ["nothing of a map", { a, b }, { a, b }, []],
  ["a changed card", [a, b, c], [a, card("b", "new"), c], [card("b", "new")]],
  [
    "a change deep inside",
    [a, b],
    [a, { ...b, tags: [{ name: "blue" }] }],
    [{ ...b, tags: [{ name: "blue" }] }],
  ],
  ["a new one before a moved one", [a, b, c], [card("d"), c, a, b], [card("d")]],
  ["one that is gone", [a, b, c], [a, c], []],
  ["all that are gone", [a, b], [], []],
  ["rows without an id", [["x", 1], 2, null], [["x", 1], 2, ["x", 2]], [["x", 2]]],
  ["rows that are there twice", [a, a, 1, 1], [a, 1, a, 1], []],
  ["a changed member", { a, b, c }, { a, b: card("b", "new"), c }, [card("b", "new")]],
  ["a new member, and one that is gone", { a, b }, { b, c }, [c]],
  ["a member without a value", { a, b }, { a, b: undefined }, []],
  ["members with names of their own", { a }, JSON.parse('{"a":1,"__proto__":{"x":1}}'), [1, { x: 1 }]],
])("sends only what has changed: %s", (_, before, after, sent) => {
  // Compare copies, because the stores also return new objects each time.
  const known = copy(before);
  const changes = changesOf(copy(before), copy(after)) as AnswerChanges;
  const travelled = "runs" in changes ? changes.runs.flatMap((run) => ("added" in run ? run.added : [])) : [];
  expect("runs" in changes ? travelled : Object.values(changes.set)).toEqual(sent);
  const now = withChanges(known, copy(changes));
  // Comparing the JSON text also checks the order of the members, which `toEqual` ignores.
  expect(JSON.stringify(now)).toBe(JSON.stringify(after));
  expect(now === known).toBe(JSON.stringify(before) === JSON.stringify(after));
});

it("sends the whole answer if its type or the order of its members has changed", () => {
  const pairs: [unknown, unknown][] = [
    [[a], { a }],
    [
      { a, b },
      { b, a },
    ],
    [{ b }, { a, b }],
  ];
  // The last pair gives null because the new member a stands before b, and new members can only be
  // appended.
  expect(pairs.map(([before, after]) => changesOf(before, after))).toEqual([null, null, null]);
});

it("notices changes inside the same object", () => {
  const job = { id: "a", lines: ["one"] };
  const jobs = [job, Object.freeze({ id: "b" })];
  const snapshot = snapshotAnswer(jobs);
  expect(changesOf(snapshot, jobs)).toEqual({ runs: [[0, 2]] });
  job.lines.push("two");
  expect(changesOf(snapshot, jobs)).toEqual({ runs: [{ added: [job] }, [1, 1]] });
  jobs.pop();
  // The run covers one of two known members, so `withChanges` doesn't take it for an unchanged
  // list.
  expect(changesOf(snapshotAnswer([job, 7]), jobs)).toEqual({ runs: [[0, 1]] });
});
