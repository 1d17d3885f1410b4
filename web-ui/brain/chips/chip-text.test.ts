/*
 * Checks the path of a chip's text from the fields to the registry: making an id, finding
 * problems, building the draft and merging a newer version. The cases start from EMPTY_CHIP and
 * change single fields, so each expectation depends on few values. The merge cases compare three
 * versions: what was typed, the base it started from and the newer one.
 */
import { describe, expect, it } from "vitest";
import type { ChipFile } from "../../../common/cowork/chip-package.js";
import { chipIdFromLabel, chipProblem } from "./chip-check.js";
import { type ChipText, draftOf, EMPTY_CHIP, hasPackage } from "./chip-text.js";
import { mergeNewer } from "./merge-newer.js";

const file = (path: string, content = "x"): ChipFile => ({ path, content });
const skill = file("SKILL.md", "# Audit");
/**
 * The label is filled in and SKILL.md stays empty, so a case without changes gets past the label
 * check and fails at the empty file.
 */
const chip = (part: Partial<ChipText>): ChipText => ({ ...EMPTY_CHIP, label: "Audit", ...part });

// Letters outside the plain alphabet are dropped, so a label may give no id at all. The last label
// has 80 characters and is cut to an id of 60, which may end in a hyphen.
it("makes an id from a label", () => {
  expect(["GSC Index Audit!", "  ", "ä".repeat(3), "a ".repeat(40)].map(chipIdFromLabel)).toEqual([
    "gsc-index-audit",
    "",
    "",
    "a-".repeat(30),
  ]);
});

// The order of the checks matters too. With both the id and the label missing, the label is
// reported. The last case has the same broken input as an earlier one but no summary, so there is
// no sample request and the input isn't checked.
it.each<[string, Partial<ChipText>, string | null]>([
  ["", {}, "A chip needs an id."],
  ["a b", {}, "A chip id may only contain letters, numbers, hyphens and underscores."],
  ["", { label: " " }, "A chip needs a label."],
  ["a", { files: [] }, "A chip needs a SKILL.md or a sample request."],
  ["a", {}, "SKILL.md is empty."],
  ["a", { summary: "A proposal" }, null],
  ["a", { files: [file("skill.md")] }, "A chip needs a SKILL.md."],
  ["a", { files: [skill, file(" ")] }, "A file needs a path."],
  [
    "a",
    { files: [skill, file("a/../b")] },
    '"a/../b" is not allowed: file paths must stay inside the skill directory.',
  ],
  [
    "a",
    { files: [skill, file("/etc/x")] },
    '"/etc/x" is not allowed: file paths must stay inside the skill directory.',
  ],
  [
    "a",
    { files: [skill, file("sub\\file.md"), file("sub/file.md")] },
    'Two files share the path "sub/file.md".',
  ],
  ["a", { files: [skill], summary: "x", input: "{" }, "The sample input is not valid JSON."],
  ["a", { files: [skill], summary: "x", input: "[1]" }, "The sample input must be a JSON object."],
  ["a", { files: [skill], input: "{" }, null],
])("checks chip %j with %j: %j", (id, part, problem) => {
  expect(chipProblem(id, chip(part))).toBe(problem);
});

// Broken input doesn't stop a draft: "{" is saved as an empty object. Group and description become
// null when they are blank.
it("saves no files for a chip that is only a sample request, and can run it only if it depends on another chip", () => {
  const text = chip({ summary: " A proposal ", groupId: " ", input: "{" });
  expect(draftOf(text)).toMatchObject({
    files: [],
    sample: { summary: "A proposal", input: {} },
    record: { groupId: null, description: null },
  });
  expect([hasPackage(text), hasPackage({ ...text, dependsOn: "seo" })]).toEqual([false, true]);
  // The path is trimmed and gets forward slashes, but the content keeps its spaces.
  expect(draftOf(chip({ files: [skill, file(" sub\\a.md ", " a ")] })).files[1]).toEqual(
    file("sub/a.md", " a "),
  );
});

describe("a newer version", () => {
  const base = chip({ files: [skill, file("a.md", "a"), file("b.md", "b")], summary: "Old" });
  const merge = (typed: Partial<ChipText>, newer: Partial<ChipText>) => {
    // The base is the middle argument. Swapping it with the newer version would make the other
    // side's changes look like the user's own.
    const { text, setAside } = mergeNewer({ ...base, ...typed }, base, { ...base, ...newer });
    return { files: text.files, summary: text.summary, setAside };
  };
  const withFiles = (a: string, b: string) => ({ files: [skill, file("a.md", a), file("b.md", b)] });

  it("keeps typed text where it changed nothing", () => {
    expect(merge(withFiles("mine", "b"), withFiles("a", "theirs"))).toEqual({
      ...withFiles("mine", "theirs"),
      summary: "Old",
      setAside: [],
    });
  });

  // The newer version wins in the fields, and the typed text is kept beside it. The file b.md was
  // not edited, so its removal sets nothing aside. The summary and the input are set aside as one
  // text with a null path.
  it("sets typed text aside where both changed", () => {
    const merged = merge({ ...withFiles("mine", "b"), summary: "Mine" }, { files: [skill], summary: "New" });
    expect(merged).toEqual({
      files: [skill],
      summary: "New",
      setAside: [
        { path: "a.md", text: "mine" },
        { path: null, text: "Mine\n\n{}" },
      ],
    });
  });

  // The typed side removed a.md and added three files, one without a name and two with the same
  // path. All three survive, and a.md stays out.
  it("keeps files that either side added, and leaves out removed ones", () => {
    const typed = [skill, file("b.md", "b"), file("c.md", "c"), file("", "unnamed"), file("c.md", "twice")];
    expect(merge({ files: typed }, { files: [...base.files, file("d.md", "d")] })).toMatchObject({
      files: [...typed, file("d.md", "d")],
      setAside: [],
    });
    // The removed a.md comes back if the newer version changed it, so that change isn't lost
    // unseen.
    expect(merge({ files: typed }, withFiles("changed", "b")).files).toContainEqual(file("a.md", "changed"));
  });

  // The stored input has other spacing and another order of keys, at both levels, but the same
  // values. If it counted as a change, the typed summary would be set aside for no reason.
  it("recognizes a sample request in the registry's format", () => {
    const own = { ...base, input: '{"b":1,"a":{"d":1,"c":2}}' };
    const stored = { ...own, input: JSON.stringify({ a: { c: 2, d: 1 }, b: 1 }, null, 2) };
    expect(mergeNewer({ ...own, summary: "Mine" }, own, stored)).toMatchObject({
      text: { summary: "Mine", input: own.input },
      setAside: [],
    });
  });
});
