/*
 * Tests `chooseStep` on runs that are written as short phrases. `choose` turns a phrase into step
 * records, lets the schema parse them, and reduces the choice to one value that is easy to
 * compare. The table covers order, leases and waiting, and the last test covers access that has to
 * be checked again. The current time is passed in, so the results don't depend on the clock.
 */
import { expect, it } from "vitest";
import { type DeployCheck, type DeployCheckKey, deployRunSchema } from "../../../common/deploy/records.js";
import { chooseStep } from "./choose-step.js";

const NOW = Date.parse("2026-03-01T00:00:00Z");
/**
 * One second after NOW, so a lease until then is still held. A lease that ends exactly at NOW
 * counts as over, as the table shows.
 */
const LATER = "2026-03-01T00:00:01Z";

const hosting: DeployCheck = {
  ...{ key: "hosting", label: "Hosting", status: "failed", detail: "No plan.", grantedBy: "Ann" },
};

/** Chooses a step of a run that is described in short, such as "a passed, b pending after:a". */
function choose(words: string, idx?: number, checks: DeployCheck[] = []) {
  const steps = words.split(", ").map((line, index) => {
    const [key = "", status, ...more] = line.split(" ");
    // Collects the values of a repeated word: "after:a after:b" gives ["a", "b"] for "after". Only
    // the name and its colon are cut off, so the colons inside a time survive.
    const valuesOf = (name: string) =>
      more.flatMap((word) => (word.startsWith(`${name}:`) ? [word.slice(name.length + 1)] : []));
    const [actorName] = valuesOf("by");
    // Only a step called "preflight" records access results, and in them hosting has failed.
    const data = key === "preflight" ? { access: [hosting] } : {};
    return {
      ...{ idx: index, key, title: key.toUpperCase(), kind: "machine", status, data },
      ...{ after: valuesOf("after"), needs: valuesOf("needs"), actorName },
      leaseUntil: valuesOf("until")[0] ?? null,
    };
  });
  const run = deployRunSchema.parse({
    ...{ id: 1, siteId: 1, playbook: "hosting", environment: "production", status: "active", steps },
  });
  const known = new Map(checks.map((check): [DeployCheckKey, DeployCheck] => [check.key, check]));
  const choice = chooseStep(run, { idx, now: NOW, checks: known });
  // A step gives its key, a question gives the list of keys to ask, and a refusal gives its
  // message. Titles are the keys in capitals, so "a" is a chosen step while "A" appears in
  // messages.
  return choice.kind === "step" ? choice.step.key : choice.kind === "ask" ? choice.keys : choice.message;
}

it.each<[string, string, number | undefined, string]>([
  ["the first that can go on", "a passed, b skipped, c pending after:a after:b, d pending", undefined, "c"],
  ["one that failed", "a failed, b pending after:a", undefined, "a"],
  ["one whose lease has ended", "a running until:2026-03-01T00:00:00Z by:Ann", undefined, "a"],
  [
    "a later one, while somebody works on the first",
    `a running until:${LATER} by:Ann, b pending`,
    undefined,
    "b",
  ],
  [
    "none of another machine",
    `a running until:${LATER} by:Ann, b pending after:a`,
    undefined,
    "Running on Ann's machine.",
  ],
  ["none without a name", `a running until:${LATER}`, undefined, "Running on another machine."],
  ["none that is done", "a passed", 0, "A is already done."],
  ["none when all are done", "a passed", undefined, "Every step is done."],
  ["none that is not there", "a passed", 4, "That step is not in this run."],
  [
    "none that waits, and says so when asked",
    "a pending, b pending after:a after:x",
    1,
    "B waits for A, a missing step.",
  ],
  ["none that waits for one that failed", "a failed, b pending after:a", 1, "B waits for A, which failed."],
])("chooses %s", (_, words, idx, expected) => {
  expect(choose(words, idx)).toBe(expected);
});

it("checks access again that was missing at the start", () => {
  // The step needs two kinds of access, but the preflight step recorded a failure just for
  // hosting, so hosting is all that is asked for.
  const run = "preflight passed, a pending needs:hosting needs:repo";
  const blocked = "Blocked: Hosting. No plan. Ann";
  expect(choose(run)).toEqual(["hosting"]);
  expect(choose(run, undefined, [{ ...hosting, status: "passed" }])).toBe("a");
  // An unknown answer blocks like a failed one, and the message still gives the recorded "No
  // plan." instead of "Timed out".
  expect(choose(run, undefined, [{ ...hosting, status: "unknown", detail: "Timed out" }])).toBe(blocked);
  expect(choose(run, undefined, [hosting])).toBe(blocked);
});
