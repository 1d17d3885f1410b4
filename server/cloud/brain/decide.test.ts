import { describe, expect, it } from "vitest";
import { type Circumstances, type Decision, decide, type MergedText, type Sides } from "./decide.js";

const plain: Circumstances = {
  isBugLog: false,
  merged: null,
  isTracked: false,
  isHead: false,
  isRemoteOutdated: false,
  isAutomatic: true,
};
const sides = (base: string | null, local: string | null, remote: string | null): Sides => ({
  base,
  local,
  remote,
});
const unchanged: Decision = { outcome: "unchanged" };
const leftAlone: Decision = { outcome: "unchanged", isLeftAlone: true };
const push = (text: string): Decision => ({ outcome: "pushed", there: text, base: text });
const pull = (text: string): Decision => ({ outcome: "pulled", here: text, base: text });

describe("decide", () => {
  it.each<[string, Sides, Partial<Circumstances>, Decision]>([
    ["nothing where nothing is", sides("b", null, null), {}, unchanged],
    ["to send what only the workspace has", sides(null, "l", null), {}, push("l")],
    ["not to send an empty file", sides(null, " \n", null), {}, unchanged],
    ["to make what only the cloud has", sides(null, null, "r"), {}, pull("r")],
    ["not to make an empty file", sides(null, null, "\n"), {}, { ...unchanged, base: "\n" }],
    ["to note equal texts", sides("b", "x", "x"), {}, { ...unchanged, base: "x" }],

    ["for the side that changed: here", sides("b", "l", "b"), {}, push("l")],
    ["for the side that changed: the cloud", sides("b", "b", "r"), {}, pull("r")],
    [
      "for the workspace when both changed",
      sides("b", "l", "r"),
      {},
      { ...push("l"), outcome: "conflicts", aside: "r" },
    ],
    [
      "for the workspace without a base",
      sides(null, "l", "r"),
      {},
      { ...push("l"), outcome: "conflicts", aside: "r" },
    ],
    ["against an emptied file here", sides("b", "", "b"), {}, pull("b")],
    ["against an emptied file in the cloud", sides("b", "b", ""), {}, push("b")],

    [
      "to leave the text of HEAD alone without a base",
      sides(null, "l", "r"),
      { isTracked: true, isHead: true },
      leftAlone,
    ],
    [
      "against a text that was replaced by a commit",
      sides("l", "l", "r"),
      { isRemoteOutdated: true },
      push("l"),
    ],
    ["to let git carry what it tracks", sides("b", "b", "r"), { isTracked: true }, leftAlone],
    [
      "to write tracked files when a person asks",
      sides("b", "b", "r"),
      { isTracked: true, isAutomatic: false },
      pull("r"),
    ],
    ["to send tracked files all the same", sides("b", "l", "b"), { isTracked: true }, push("l")],
  ])("decides %s", (_, texts, circumstances, expected) => {
    expect(decide(texts, { ...plain, ...circumstances })).toEqual(expected);
  });

  const merged = (isLocal: boolean, isRemote: boolean): MergedText => ({ text: "m", isLocal, isRemote });

  it.each<[string, MergedText, boolean, Decision]>([
    [
      "new to both sides",
      merged(false, false),
      false,
      { outcome: "merged", here: "m", there: "m", base: "m" },
    ],
    ["that the workspace has", merged(true, false), false, push("m")],
    ["that the cloud has", merged(false, true), false, { outcome: "pulled", here: "m", base: "r" }],
    ["that both have in their own form", merged(true, true), false, { ...unchanged, base: "r" }],
    ["new to both, of a tracked bug log", merged(false, false), true, push("m")],
    ["that the cloud has, of a tracked bug log", merged(false, true), true, { ...unchanged, base: "r" }],
  ])("handles a merged text %s", (_, text, isTracked, expected) => {
    const circumstances = { ...plain, isBugLog: true, isTracked, merged: text };
    expect(decide(sides("b", "l", "r"), circumstances)).toEqual(expected);
  });

  it("never changes a tracked bug log that can't be merged", () => {
    expect(decide(sides("b", "b", "r"), { ...plain, isBugLog: true, isTracked: true })).toEqual(leftAlone);
  });
});
