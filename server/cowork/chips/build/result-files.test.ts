/*
 * Builds real `output` folders on disk and checks which files a test run sends, which it leaves
 * out and why. The first two tests look at the listing alone, while the last one follows the bytes
 * through reading and into the request body. Each test gets its own workspace, which `write`
 * fills.
 */
import { linkSync, mkdirSync, symlinkSync, writeFileSync } from "node:fs";
import { dirname, join } from "node:path";
import { beforeEach, describe, expect, it } from "vitest";
import { fileSandbox } from "../../../../test/bench/index.js";
import { testRunBody } from "../registry/test-run-body.js";
import { collectTestRunFiles, testRunUploadFiles } from "./result-files.js";

const MB = 1024 * 1024;

let workspace: string;
let count = 0;
// The counter gives each test a new folder name, so files from an earlier test can't show up in
// its lists.
beforeEach(() => {
  count += 1;
  workspace = join(fileSandbox().tmpDir, `run${count}`);
});

function write(path: string, content: string | Uint8Array = "x"): void {
  const file = join(workspace, "output", path);
  mkdirSync(dirname(file), { recursive: true });
  writeFileSync(file, content);
}

describe("the files of a test run", () => {
  it("are sent to the reviewer, except those that the reviewer can't open or shouldn't see", async () => {
    write("page.HTML");
    write("a/notes.txt");
    // The checklist is skipped without a reason, so it appears in neither list below.
    write("a/.chip-status.md");
    write("letter.docx");
    write("empty.md", "");
    write("big.pdf", new Uint8Array(10 * MB + 1));
    write("twin.md");
    // The second name is outside `output`, so it isn't listed itself, but it raises the link count
    // of twin.md to 2.
    linkSync(join(workspace, "output/twin.md"), join(workspace, "twin"));
    symlinkSync("/etc/hostname", join(workspace, "output/link.md"));
    // lstat sees the link and not the folder behind it, so the walk doesn't enter it and reports a
    // single entry.
    symlinkSync("/etc", join(workspace, "output/out"));
    write("back\\slash.md");
    const { files, leftOut } = await collectTestRunFiles(workspace);
    expect(files).toMatchObject([
      { path: "a/notes.txt", contentType: "text/plain" },
      { path: "page.HTML", contentType: "text/html" },
    ]);
    expect(leftOut).toEqual([
      { path: "back\\slash.md", reason: "its name can't be sent" },
      { path: "big.pdf", reason: "it is over 10 MB" },
      { path: "empty.md", reason: "it is empty" },
      { path: "letter.docx", reason: "the reviewer can't open this type of file" },
      { path: "link.md", reason: "it is a link" },
      { path: "out", reason: "it is a link" },
      { path: "twin.md", reason: "it is linked to another file" },
    ]);
  });

  it("are limited in number and size, and so is the search for them", async () => {
    // Files are taken in order of their paths: 00 to 09 fill the ten places, and 10 is left out.
    for (let n = 0; n < 11; n++) write(`${String(n).padStart(2, "0")}.md`);
    const reasons = async () => (await collectTestRunFiles(workspace)).leftOut.map(({ reason }) => reason);
    expect(await reasons()).toEqual(["a test run takes the first 10 files"]);
    // 00 and 01 add up to 18 MB, and 02 would make it 27 MB. A file that is left out doesn't
    // count, so the small ones after it still fit.
    for (const name of ["00", "01", "02"]) write(`${name}.md`, new Uint8Array(9 * MB));
    expect((await reasons())[0]).toBe("the test run's files reached 20 MB");
    // The folder and the earlier files count too, which takes the total past 1000. The note about
    // this is added last.
    for (let n = 0; n < 1_000; n++) write(`many/${n}.md`, "");
    expect((await reasons()).at(-1)).toMatch(/^More than 1000 files and folders/);
    // A workspace without an `output` folder gives empty lists, not an error.
    workspace = join(workspace, "none");
    expect(await reasons()).toEqual([]);
  });

  it("arrive unchanged", async () => {
    // The pattern repeats every 251 bytes, which divides no power of two, so swapped or missing
    // blocks of such a size would change the result.
    const bytes = Buffer.from(Array.from({ length: 2 * MB + 1 }, (_, at) => (at * 7) % 251));
    write("a.png", bytes);
    write("b.md", "b");
    const body = await testRunBody({
      request: 'Say "hi"',
      summary: "é",
      files: await testRunUploadFiles(workspace),
    });
    expect(JSON.parse(await body.text())).toEqual({
      request: 'Say "hi"',
      summary: "é",
      files: [
        { path: "a.png", contentType: "image/png", base64: bytes.toString("base64") },
        { path: "b.md", contentType: "text/markdown", base64: btoa("b") },
      ],
    });
  });
});
