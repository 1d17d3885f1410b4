/*
 * Tests the reading of a chip package from disk, from a complete one to packages that are broken,
 * too large or changing during the read. Before each test, a small valid package is written to a
 * workspace of its own, and the test then alters it. Readers are expected to answer with `ok:
 * false` and a sentence instead of throwing.
 */
import { spawn } from "node:child_process";
import { once } from "node:events";
import { linkSync, mkdirSync, rmSync, symlinkSync, writeFileSync } from "node:fs";
import { dirname, join } from "node:path";
import { beforeEach, describe, expect, it } from "vitest";
import { fileSandbox } from "../../../../test/bench/index.js";
import { readChipPackageAt, readDraftPackage } from "./read-package.js";

/**
 * Leaves out `dependsOn` and `sample`, which are optional and are read as null.
 */
const MANIFEST = {
  id: "follow-up",
  label: "Follow-up",
  family: "marketing",
  description: "Writes one.",
  tools: [],
};
/**
 * The whole sentence, because one test compares it exactly and not just in part.
 */
const LINK = "The chip package contains a link to another place, so it can't be used.";

let workspace: string;
let chip: string;
/**
 * Gives each test a new folder name, so a package spoiled by one test can't affect the next.
 */
let count = 0;

/**
 * Paths are relative to the chip's folder, so files of the skill need the prefix `skill/`, which
 * the package's own paths don't have.
 */
function write(path: string, content: string | Uint8Array): void {
  mkdirSync(dirname(join(chip, path)), { recursive: true });
  writeFileSync(join(chip, path), content);
}

const manifest = (more: Record<string, unknown>) =>
  write("chip.json", JSON.stringify({ ...MANIFEST, ...more }));

beforeEach(() => {
  count += 1;
  workspace = join(fileSandbox().tmpDir, `ws${count}`);
  chip = join(workspace, "output", "chip");
  manifest({});
  write("skill/SKILL.md", "Do it.");
});

describe("a chip package", () => {
  it("is read completely, with its files unchanged and in order", async () => {
    // The unknown key `other` has to vanish, while the empty summary has to survive.
    manifest({ sample: { summary: "", input: {} }, other: 1 });
    // The byte order mark must still be there after reading. Many ways of decoding text drop it,
    // and then the content would no longer be unchanged.
    write("skill/b/x.md", "\ufeffmark");
    write("skill/B.md", "");
    const pkg = {
      ...MANIFEST,
      dependsOn: null,
      sample: { summary: "", input: {} },
      files: [
        { path: "B.md", content: "" },
        { path: "SKILL.md", content: "Do it." },
        { path: "b/x.md", content: "\ufeffmark" },
      ],
    };
    expect(await readDraftPackage(workspace)).toEqual({ ok: true, pkg });
    expect(await readChipPackageAt(chip)).toEqual({ ok: true, pkg });
  });

  // Each row has a name, a change that spoils the valid package and a part of the expected
  // sentence. In the image, 0xe9 opens a UTF-8 sequence of three bytes but a space follows, so it
  // can't be decoded. The file with too many bytes has 2 MB by itself, and the manifest and
  // SKILL.md come on top.
  it.each<[string, () => void, string]>([
    ["no package", () => rmSync(join(workspace, "output"), { recursive: true }), "hasn't written a chip"],
    ["no workspace", () => rmSync(workspace, { recursive: true }), "hasn't written a chip"],
    ["no manifest", () => rmSync(join(chip, "chip.json")), "has no chip.json file"],
    ["a manifest that is cut", () => write("chip.json", '{"id":'), "chip.json isn't valid JSON."],
    ["a manifest of another kind", () => write("chip.json", "[]"), "should hold one object"],
    ["an id that is no name", () => manifest({ id: "a.b" }), 'The chip id "a.b" isn\'t valid.'],
    ["its maker's own id", () => manifest({ id: "build-your-own" }), "is taken"],
    ["a blank label", () => manifest({ label: " " }), 'needs a "label"'],
    ["a family without runs", () => manifest({ family: "security" }), "either marketing or proposals."],
    ["tools in one text", () => manifest({ tools: "Read" }), "as a list of tool names"],
    ["a tool that runs commands", () => manifest({ tools: ["Read", "Bash"] }), 'the tool "Bash"'],
    ["a dependency with a path", () => manifest({ dependsOn: "../x" }), '"dependsOn" isn\'t a valid'],
    ["a sample in words", () => manifest({ sample: { summary: "", input: "x" } }), '"input" object'],
    ["a skill that says nothing", () => write("skill/SKILL.md", " \n"), "SKILL.md is empty."],
    ["an image", () => write("skill/a.png", Buffer.from([0xe9, 0x20])), '"a.png" isn\'t text'],
    ["too many bytes", () => write("skill/a", "x".repeat(2 * 1024 * 1024)), "bigger than 2 MB"],
    ["a link", () => symlinkSync("/etc/hostname", join(chip, "skill", "a")), LINK],
    [
      "a file of elsewhere",
      () => linkSync(join(chip, "chip.json"), join(chip, "skill", "a")),
      "is linked to",
    ],
  ])("with %s is refused with an explanation", async (_, spoil, sentence) => {
    // Runs after `beforeEach`, so the row's change is the only thing wrong with the package.
    spoil();
    const answer = await readDraftPackage(workspace);
    expect(answer).toEqual({ ok: false, problem: expect.stringContaining(sentence) });
  });

  it("without a SKILL.md at its top is refused, and so is one whose skill folder is a link", async () => {
    // A SKILL.md in a subfolder doesn't replace the one at the top.
    write("skill/notes/SKILL.md", "x");
    rmSync(join(chip, "skill", "SKILL.md"));
    expect(await readDraftPackage(workspace)).toMatchObject({
      problem: expect.stringContaining("no SKILL.md"),
    });
    rmSync(join(chip, "skill"), { recursive: true });
    // Here the skill folder itself is the link. `listSkillFiles` only examines the entries inside
    // that folder, so this case needs a check of its own.
    symlinkSync(workspace, join(chip, "skill"));
    expect(await readDraftPackage(workspace)).toMatchObject({ problem: LINK });
  });

  it("may have 200 files, but no more", async () => {
    // Together with SKILL.md these make exactly 200 files. The next one lies in a subfolder, which
    // shows that the limit covers the whole tree.
    for (let n = 0; n < 199; n++) write(`skill/${n}`, "");
    expect(await readDraftPackage(workspace)).toMatchObject({ ok: true });
    write("skill/a/more", "");
    expect(await readDraftPackage(workspace)).toMatchObject({
      problem: "The chip package has more than 200 files.",
    });
  });

  it("never contains bytes from elsewhere, even if its folder changes while it is read", async () => {
    const elsewhere = join(fileSandbox().tmpDir, "elsewhere");
    mkdirSync(elsewhere);
    writeFileSync(join(elsewhere, "1.md"), "FOREIGN");
    // Has the same name as the foreign file, so while the folder is swapped for the link, the same
    // path leads to the other content.
    write("skill/sub/1.md", "own");
    // A separate process makes the changes, so they can fall between any two steps of a read.
    const storm = spawn(process.execPath, ["-e", STORM, join(chip, "skill"), elsewhere], { stdio: "pipe" });
    // The script prints once its link exists and just before the swapping starts, so no read is
    // spent on a quiet folder.
    await once(storm.stdout, "data");
    const seen = new Set<string>();
    for (let n = 0; n < 500; n++) {
      const answer = await readDraftPackage(workspace);
      // Problems are collected as well as contents, since a read that meets a link or a missing
      // file may rightly fail.
      seen.add(answer.ok ? JSON.stringify(answer.pkg.files) : answer.problem);
    }
    storm.kill();
    // Waits for the process to end, so nothing goes on changing the folder after the test.
    await once(storm, "exit");
    // Proves that the changes really reached the reader. If every read had given the same answer,
    // the check for foreign bytes would pass without testing anything.
    expect(seen.size).toBeGreaterThan(2);
    expect([...seen].join("\n")).not.toContain("FOREIGN");
  }, 60_000);
});

/** Keeps replacing a folder with a link to another one, and a file with a link or a longer file. */
const STORM = `
  const { renameSync, symlinkSync, rmSync, writeFileSync } = require("node:fs");
  const [skill, elsewhere] = process.argv.slice(1);
  const [sub, file, parked, link] = [skill + "/sub", skill + "/SKILL.md", skill + "/../parked", skill + "/../link"];
  const turns = [
    () => writeFileSync(file, "Do it. ".repeat(99)),
    () => { rmSync(file); symlinkSync(elsewhere + "/1.md", file); },
    () => { rmSync(file); writeFileSync(file, "Do it."); },
  ];
  // As long as one step of the reader takes, or shorter.
  const pause = () => { for (const end = performance.now() + Math.random() / 5; performance.now() < end; ); };
  symlinkSync(elsewhere, link);
  console.log("at it");
  for (let turn = 0; ; turn++) {
    renameSync(sub, parked);
    renameSync(link, sub);
    pause();
    renameSync(sub, link);
    renameSync(parked, sub);
    pause();
    if (turn % 50 === 0) turns[(turn / 50) % turns.length]();
  }
`;
