import { appendFileSync, linkSync, mkdirSync, mkdtempSync, symlinkSync, writeFileSync } from "node:fs";
import { join } from "node:path";
import { describe, expect, it } from "vitest";
import { fileSandbox, makeRepo, openSandbox } from "../../../test/bench/index.js";
import { type ConversationEntry, parseEntries } from "../../agents/conversation/entry.js";
import { listChangedFiles } from "./changed-files.js";
import { readChipStatus } from "./chip-status.js";
import { turnsOf } from "./parse-transcript.js";
import { readTranscriptTail } from "./read-transcript-tail.js";
import { readRunFile } from "./run-files.js";

const line = (content: unknown, role = "user", more = {}) =>
  JSON.stringify({ type: role, message: { role, content }, ...more });

describe("a conversation", () => {
  it("has the same turns if it is read in pieces, even after a crash left broken characters", async () => {
    const file = join(fileSandbox().tmpDir, "talk.jsonl");
    const parts = Array.from({ length: 60 }, (_, n) =>
      Buffer.concat([
        Buffer.from(`${line(`Grüße ${n}`, "user", { uuid: `u${n}` })}\n`),
        Buffer.from(n % 7 ? "" : "\u{1F6E0}").subarray(0, 2),
        Buffer.from(n % 7 ? "" : "\n"),
      ]),
    );
    const whole = Buffer.concat(parts);
    writeFileSync(file, "");
    const entries: ConversationEntry[] = [];
    let offset = 0;
    for (let at = 0, step = 1; at < whole.length; at += step, step = (step * 7 + 3) % 97) {
      appendFileSync(file, whole.subarray(at, at + step));
      const tail = await readTranscriptTail(file, offset);
      entries.push(...tail.entries);
      offset = tail.offset;
    }
    expect(offset).toBe(whole.length);
    expect(turnsOf(entries, 0).map(({ id }) => id)).toEqual(parts.map((_, n) => `u${n}`));
    writeFileSync(file, `${line("new")}\nhalf`);
    expect(await readTranscriptTail(file, offset)).toMatchObject({
      entries: parseEntries(line("new")),
      reset: true,
    });
  });

  it("is empty if its file is gone, and fails if the file can't be read", async () => {
    const folder = fileSandbox().tmpDir;
    expect(await readTranscriptTail(join(folder, "gone.jsonl"), 5)).toMatchObject({ offset: 5, entries: [] });
    await expect(readTranscriptTail(folder, 0)).rejects.toThrow("EISDIR");
  });

  it("is returned in parts of 1 MiB, but a longer line stays complete", async () => {
    const file = join(fileSandbox().tmpDir, "long.jsonl");
    const long = "a".repeat(3_000_000);
    writeFileSync(file, `${line(long)}\n${`${line("b".repeat(50))}\n`.repeat(20_000)}`);
    const first = await readTranscriptTail(file, 0);
    expect(first.entries[0]?.parts).toEqual([{ kind: "text", text: long }]);
    const second = await readTranscriptTail(file, first.offset);
    expect(second.entries.length).toBeLessThan(11_000);
  });

  it.each<[string, string, unknown]>([
    ["a command's output", line("<local-command-stdout>x</local-command-stdout>"), undefined],
    ["a reminder", line("Hi <system-reminder>\nx</system-reminder>you"), [{ kind: "text", text: "Hi you" }]],
    ["a subagent", line("x", "user", { isSidechain: true }), undefined],
    [
      "a tool",
      line([{ type: "tool_use", name: "Read", input: { file_path: "/a/b/c.md" } }], "assistant"),
      [{ kind: "tool", label: "Read: c.md" }],
    ],
    [
      "a command of several lines",
      line([{ type: "tool_use", name: "Bash", input: { command: `${"x".repeat(50)}\ny` } }], "assistant"),
      [{ kind: "tool", label: `Bash: ${"x".repeat(40)}` }],
    ],
    [
      "an answered question",
      line([{ type: "tool_result" }], "user", { toolUseResult: { answers: { "Which tone?": "Easy" } } }),
      [{ kind: "tool", label: "Which tone? → Easy", answers: "Question: Which tone?" }],
    ],
  ])("shows %s in readable form", (_, text, blocks) => {
    expect(turnsOf(parseEntries(text), 0)[0]?.blocks).toEqual(blocks);
  });
});

describe("the files of a run", () => {
  it("are those that changed since a commit, without packages and hidden folders", async () => {
    const sandbox = openSandbox({ apply: true });
    const repo = await makeRepo({ sandbox, files: { "old.md": "x", "gone.md": "x" } });
    for (const folder of ["node_modules/a", ".hidden", "output"]) {
      mkdirSync(join(repo, folder), { recursive: true });
      writeFileSync(join(repo, folder, "new.html"), "x");
    }
    writeFileSync(join(repo, "old.md"), "y");
    const files = await listChangedFiles(repo);
    expect(files).toEqual([
      { name: "old.md", path: join(repo, "old.md") },
      { name: "new.html", path: join(repo, "output/new.html") },
    ]);
    const plain = mkdtempSync(join(fileSandbox().tmpDir, "plain-"));
    expect(await listChangedFiles(plain)).toEqual([]);
  });

  it("are only read inside the workspace, and never through links", async () => {
    const root = fileSandbox().tmpDir;
    const workspace = join(root, "ws");
    mkdirSync(join(workspace, "folder"), { recursive: true });
    writeFileSync(join(root, "secret"), "x");
    writeFileSync(join(workspace, "big"), "12345");
    symlinkSync("../secret", join(workspace, "link"));
    linkSync(join(root, "secret"), join(workspace, "twin"));
    symlinkSync("..", join(workspace, "up"));
    const read = (path: string, destination?: string) => readRunFile(workspace, path, 4, destination);
    await expect(read("../secret")).rejects.toThrow("Path outside workspace");
    for (const path of ["link", "twin", "up/secret"]) {
      await expect(read(path)).rejects.toThrow("Links can't be delivered.");
    }
    await expect(read("folder")).rejects.toThrow("That isn't a file.");
    await expect(read("none")).rejects.toMatchObject({ code: "NOT_FOUND" });
    await expect(read("big", "Google Docs")).rejects.toThrow(
      "That file is too large to save to Google Docs.",
    );
  });

  it("come with a checklist, without its incomplete last line", async () => {
    const folder = fileSandbox().tmpDir;
    const text = `* [x] no\n-[x] no\n  - [X] A \n- [~] B\n- [ ] ${"c".repeat(70_000)}`;
    writeFileSync(join(folder, ".chip-status.md"), text);
    expect(await readChipStatus(folder)).toEqual([
      { content: "A", status: "completed" },
      { content: "B", status: "in_progress" },
    ]);
    expect(await readChipStatus(join(folder, "none"))).toBeNull();
  });
});
