import { describe, expect, it } from "vitest";
import { cpuTime } from "../../../test/bench/cpu-time.js";
import { localOrderBugLog, mergeBugLog, sameBugEntries } from "./bug-log.js";
import { type BugLogRow, bugRowKey, cleanBugRows } from "./bug-rows.js";
import { mergeMemoryLog } from "./memory-log.js";
import { mergeMemoryFile } from "./merge-memory-file.js";

const NOW = new Date("2026-03-10T12:00:00Z");
const stub = { tags: ["auto-stub", "red-to-green"], root_cause: "", fix: " " };

function log(...bugs: unknown[]): string {
  return JSON.stringify({ version: 1, bugs });
}

async function mergedBugs(a: string, b: string): Promise<unknown[]> {
  return JSON.parse((await mergeBugLog(a, b, NOW)) ?? "null").bugs;
}

describe("bugRowKey", () => {
  it.each([
    ["the id", { id: "b1", date: "2026" }, "b1"],
    [
      "the fields that tell rows apart",
      { date: " d ", error_message: "e", file: "f", fix: "x" },
      "auto:d|e|f",
    ],
    ["at most 200 characters", { error_message: "x".repeat(300) }, `auto:${"x".repeat(195)}`],
    ["nothing for an empty row", { id: 7, fix: "x" }, null],
    ["nothing for a text", "b1", null],
  ])("is %s", (_, row, key) => {
    expect(bugRowKey(row)).toBe(key);
  });
});

it("handles very long lines in a repository's files quickly", () => {
  const start = cpuTime();
  cleanBugRows([{ ...stub, id: "a", error_message: "\n".repeat(100_000) }], NOW);
  mergeMemoryLog(`# Day\n|${"-".repeat(100_000)}x`, "# Day\n| 10:00 |");
  expect(cpuTime() - start).toBeLessThan(2_000);
});

describe("cleanBugRows", () => {
  it.each<[string, BugLogRow, string | null]>([
    ["rows of a hook", { id: "a", error_message: "e", tags: ["auto-detected"] }, "autoDetected"],
    [
      "stubs of a missing module",
      { ...stub, id: "a", error_message: "x ERR_MODULE_NOT_FOUND" },
      "moduleLoadStubs",
    ],
    [
      "stubs of a run without tests",
      { ...stub, id: "a", error_message: "x\n  Tests  no tests" },
      "moduleLoadStubs",
    ],
    ["rows of the live check", { id: "zz-livecheck-1", error_message: "e" }, "liveCheck"],
    ["stubs left empty for a day", { ...stub, id: "a", timestamp: "2026-03-09T12:00:00Z" }, "staleStubs"],
    ["no younger stub", { ...stub, id: "a", timestamp: "2026-03-09T12:00:01Z" }, null],
    ["no stub without a time", { ...stub, id: "a" }, null],
    [
      "no stub that was filled in",
      { ...stub, id: "a", fix: "done", timestamp: "2020-01-01", error_message: "ModuleLoader.x" },
      null,
    ],
  ])("removes %s", (_, row, rule) => {
    const { rows, removed } = cleanBugRows([row], NOW);
    expect(rows).toEqual(rule ? [] : [row]);
    expect(Object.entries(removed).filter(([, count]) => count > 0)).toEqual(rule ? [[rule, 1]] : []);
  });

  it("merges rows with the same content, and puts rows that it can't compare last", () => {
    const same = { error_message: "e", file: "f" };
    const { rows, removed } = cleanBugRows(
      [
        { fix: "no id" },
        { ...same, id: "b", tags: ["x", "y"], last_seen: "2026-02" },
        { ...same, id: "a", tags: ["z", "x"], last_seen: "2026-01", occurrences: "many" },
        { ...same, id: "c", occurrences: 2.9 },
        { id: "d", error_message: "other" },
      ],
      NOW,
    );
    expect(rows).toEqual([
      { ...same, id: "a", tags: ["x", "y", "z"], last_seen: "2026-02", occurrences: 3 },
      { id: "d", error_message: "other" },
      { fix: "no id" },
    ]);
    expect(removed.collapsed).toBe(2);
  });
});

describe("mergeBugLog", () => {
  it.each<[string, BugLogRow, BugLogRow, BugLogRow]>([
    [
      "seen last, with the larger count",
      { id: "a", last_seen: "2026-02", fix: "new", occurrences: 2 },
      { id: "a", last_seen: "2026-01", fix: "much longer text", occurrences: 5 },
      { id: "a", last_seen: "2026-02", fix: "new", occurrences: 5 },
    ],
    [
      "that says more, its count aside",
      { id: "a", fix: "short", occurrences: 1_000_000_000 },
      { id: "a", fix: "longer" },
      { id: "a", fix: "longer", occurrences: 1_000_000_000 },
    ],
    ["later in the alphabet", { id: "a", fix: "x" }, { id: "a", fix: "y" }, { id: "a", fix: "y" }],
    ["with a count that can be one", { id: "a", occurrences: -4 }, { id: "a" }, { id: "a", occurrences: 1 }],
  ])("keeps the row %s, no matter which side it comes from", async (_, one, other, expected) => {
    expect(await mergedBugs(log(one), log(other))).toEqual([expected]);
    expect(await mergedBugs(log(other), log(one))).toEqual([expected]);
  });

  it("returns the same text on both machines, so that they don't rewrite each other's file forever", async () => {
    const [ours, theirs] = [log({ id: "a", occurrences: 2, fix: "x" }), log({ id: "a", fix: "x" })];
    const merged = (await mergeBugLog(ours, theirs, NOW)) ?? "";
    expect(await mergeBugLog(theirs, ours, NOW)).toBe(merged);
    expect(await mergeBugLog(merged, merged, NOW)).toBe(merged);
  });

  it("writes both sides' rows sorted by id, with the higher version", async () => {
    const merged = await mergeBugLog(log({ id: "b" }, "junk"), '{"version": 3, "bugs": [{"id": "a"}]}', NOW);
    expect(merged).toBe(`${JSON.stringify({ version: 3, bugs: [{ id: "a" }, { id: "b" }] }, null, 2)}\n`);
  });

  it.each(["", "<<<<<<< ours", "[]", '{"bugs": {}}'])(
    "doesn't merge a text that isn't a bug log: %j",
    async (text) => {
      expect(await mergeBugLog(text, log({ id: "a" }))).toBeNull();
      expect(await mergeBugLog(log({ id: "a" }), text)).toBeNull();
    },
  );
});

describe("localOrderBugLog", () => {
  const local =
    '{\n    "version": 1,\n    "bugs": [\n        {"id": "z",   "fix": "1"},\n        {"id": "b"}\n    ]\n}\n';

  it.each<[string, string, unknown[], string]>([
    ["is the same text when nothing changed", local, [{ id: "b" }, { id: "z", fix: "1" }], local],
    [
      "adds new rows below the others and touches none of them",
      local,
      [{ id: "a", fix: "ü" }, { id: "b" }, { id: "z", fix: "1" }],
      local.replace(
        '{"id": "b"}\n',
        '{"id": "b"},\n        {\n            "id": "a",\n            "fix": "\\u00fc"\n        }\n',
      ),
    ],
    [
      "is written again in the local order if a row has changed",
      local,
      [{ id: "a" }, { id: "b", fix: "2" }, { id: "z", fix: "1" }],
      `${JSON.stringify({ version: 1, bugs: [{ id: "z", fix: "1" }, { id: "b", fix: "2" }, { id: "a" }] }, null, 4)}\n`,
    ],
    [
      "never adds rows to another list",
      '{\n  "bugs": [{"id": "b"}],\n  "notes": [\n    1\n  ]\n}\n',
      [{ id: "a" }, { id: "b" }],
      `${JSON.stringify({ version: 1, bugs: [{ id: "b" }, { id: "a" }] }, null, 2)}\n`,
    ],
  ])("%s", async (_, text, bugs, expected) => {
    const written = await localOrderBugLog(text, log(...bugs));
    expect(written).toBe(expected);
    expect(await sameBugEntries(written, log(...bugs))).toBe(true);
  });
});

describe("sameBugEntries", () => {
  it.each([
    ["another order", log({ id: "a" }, { id: "b" }), log({ id: "b" }, { id: "a" }), true],
    ["a missing version", '{"bugs": []}', log(), true],
    ["a row twice", log({ id: "a" }, { id: "a" }), log({ id: "a" }), false],
    ["another field", '{"bugs": [], "x": 1}', '{"bugs": []}', false],
    ["damaged files", "{", "{", false],
  ])("compares %s", async (_, a, b, same) => {
    expect(await sameBugEntries(a, b)).toBe(same);
  });
});

describe("mergeMemoryFile", () => {
  const head = "| Time | Action |\n|------|--------|\n";

  it.each<[string, string, string, string, string | null]>([
    [
      "a log's rows under the same heading in time order, once",
      ".skerrow/memory.md",
      `# Memory\n\n> What happened\n\n## Monday\n\n${head}| 09:30 | b |\n| 11:00 | d |\n`,
      `# Memory\n\n> What happened\n\n## Monday\n\n${head}| 10:15 | c |\n| 08:00 | a |\n| 09:30 | b |\n\n## Tuesday\n\n${head}| 07:00 | e |\n`,
      `# Memory\n> What happened\n\n## Monday\n${head}| 08:00 | a |\n| 09:30 | b |\n| 10:15 | c |\n| 11:00 | d |\n\n## Tuesday\n${head}| 07:00 | e |\n`,
    ],
    [
      "a log's rows that lost their heading, where it stands",
      "memory.md",
      "| 10:00 | a |\n| 11:00 | b |\n",
      "## Monday\n| 10:00 | a |\n",
      "| 11:00 | b |\n\n## Monday\n| 10:00 | a |\n",
    ],
    ["no log with text among its tables", "memory.md", "| 10:00 | a |\nA thought\n", "| 11:00 | b |\n", null],
    ["a log without tables by its lines", "memory.md", "one\n two\n", "two\nthree\n", "two\nthree\none\n"],
    [
      "knowledge: theirs, then what only we wrote",
      ".skerrow/voxbury.md",
      "# K\nours\n\n## Learnings\n\n- one\n- two\n\n### Deploy\nstep 1\nstep 3\n\n## Only ours\n",
      "# K\n\n## Learnings\n\n- two\n\n### Deploy\nstep 1\nstep 2\n",
      "# K\nours\n\n## Learnings\n\n- two\n\n### Deploy\nstep 1\nstep 2\nstep 3\n\n- one\n\n## Only ours\n",
    ],
    ["knowledge without sections by its lines", "voxbury.md", "a\n", "b\na\n", "a\nb\n"],
    ["any other file by its lines", ".skerrow/notes.md", "a\n\n\n", "b\r\n\r\na\r\n", "a\nb\n"],
    ["nothing when the other adds nothing", ".skerrow/notes.md", "a\nb\n\n", "b", "a\nb\n\n"],
    ["no JSON file into something else", ".skerrow/config.json", '{"a": 1}', '{"a": 2}', null],
  ])("merges %s", async (_, path, ours, theirs, expected) => {
    const merged = await mergeMemoryFile(path, ours, theirs);
    expect(merged).toBe(expected);
    if (merged !== null) expect(await mergeMemoryFile(path, merged, merged)).toBe(merged);
  });

  it("never empties a file", async () => {
    expect(await mergeMemoryFile("voxbury.md", "", "x\n")).toBe("x\n");
    expect(await mergeMemoryFile(".claude/buglog.json", "", log({ id: "a" }))).toBeNull();
  });
});
