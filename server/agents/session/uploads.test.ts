/*
 * Checks how an uploaded file gets its name and where it ends up, against real folders and git
 * repositories. The first table covers the name alone. The two groups after it store bytes, first
 * in a plain folder and then in a repository, where the file must also stay out of git's sight.
 * Refusals are checked twice: by the error's status and message, and by what is on the disk
 * afterwards.
 */
import { existsSync, mkdirSync, readdirSync, readFileSync, symlinkSync } from "node:fs";
import { join } from "node:path";
import { describe, expect, it } from "vitest";
import { fileSandbox, git, makeRepo } from "../../../test/bench/index.js";
import { safeUploadName, storeUpload, storeWorktreeUpload } from "./uploads.js";

const bytes = Buffer.from("picture");

// The length limit counts UTF-8 bytes, separately for stem and ending. "見" takes 3 bytes, so 26 of
// them (78 bytes) fit into 80 and a 27th would not, while "x" fits 80 times.
it.each([
  ["My Photo!.PNG", "My-Photo.png"],
  ["/tmp/a/../shot.tar.gz", "shot.tar.gz"],
  ["§§§.jpg", "image.jpg"],
  ["", "image"],
  ["Prüfung.pdf", "Prüfung.pdf"],
  ["Pru\u0308fung №2.pdf", "Prüfung-2.pdf"],
  ["見積書 最終.PDF", "見積書-最終.pdf"],
  [`${"見".repeat(200)}.md`, `${"見".repeat(26)}.md`],
  [".env", "env"],
  ["a.p\nng", "a.p-ng"],
  ["a.png\n", "a.png"],
  ["a.$(id)", "a.id"],
  [`${"x".repeat(200)}.md`, `${"x".repeat(80)}.md`],
])("stores %j as %s", (name, safe) => {
  expect(safeUploadName(name)).toBe(safe);
});

describe("storeUpload", () => {
  // The folder doesn't exist yet, so a test can tell from its absence that a refusal came before
  // anything was created.
  const folder = () => join(fileSandbox().tmpDir, crypto.randomUUID(), "uploads");

  it("keeps all of several uploads with the same name", async () => {
    const target = folder();
    const contents = ["a", "b", "c", "d"];
    // Stores all four at once, so that their timestamps can collide. The later one then moves on
    // by a millisecond instead of overwriting.
    const stored = await Promise.all(
      contents.map((text) => storeUpload(target, "image.png", Buffer.from(text))),
    );
    expect(stored.map(({ absolutePath }) => readFileSync(absolutePath, "utf8"))).toEqual(contents);
    for (const { absolutePath, relativePath } of stored) {
      expect(relativePath).toMatch(/^\d{13}-image\.png$/);
      expect(absolutePath).toBe(join(target, relativePath));
    }
  });

  // One byte over the limit is reported as 50.1 MB. The message repeats the ending as given if
  // only its case differs (".SH"), otherwise the cleaned one: "run.exe." is stored as "run.exe",
  // so it names ".exe".
  it.each([
    ["nothing", "a.png", Buffer.alloc(0), 400, "a.png is empty."],
    ["too much", "a.png", Buffer.alloc(50 * 1024 * 1024 + 1), 413, "a.png has 50.1 MB, 50 MB is the most."],
    ["a script", "run.SH", bytes, 415, blocked(".SH")],
    ["a script in disguise", "run.sh ", bytes, 415, blocked(".sh")],
    ["another one", "run.exe.", bytes, 415, blocked(".exe")],
  ])("refuses %s, and stores nothing", async (_, name, body, statusCode, message) => {
    const target = folder();
    await expect(storeUpload(target, name, body)).rejects.toMatchObject({ statusCode, message });
    expect(existsSync(target)).toBe(false);
  });

  it("accepts a file of exactly the maximum size", async () => {
    await expect(storeUpload(folder(), "a.bin", Buffer.alloc(50 * 1024 * 1024))).resolves.toBeDefined();
  });

  function blocked(extension: string): string {
    return `Blocked file type: ${extension}. Executable files cannot be uploaded for safety.`;
  }
});

describe("storeWorktreeUpload", () => {
  it("returns the path that the agent uses, and hides the file from git", async () => {
    const repo = await makeRepo();
    const { absolutePath, relativePath } = await storeWorktreeUpload(repo, "a b.png", bytes);
    expect(relativePath).toMatch(/^\.claude-uploads\/\d+-a-b\.png$/);
    expect(absolutePath).toBe(join(repo, relativePath));
    expect(readFileSync(absolutePath)).toEqual(bytes);
    expect(await git(repo, "status", "--porcelain")).toBe("");
  });

  it.each([
    ["out of the folder", "../outside"],
    ["to nowhere", "../missing"],
    ["into git's own files", ".git/hooks"],
  ])("refuses a folder that leads %s", async (_, target) => {
    const repo = await makeRepo();
    mkdirSync(join(repo, "../outside"));
    // Git's hooks lie inside the repository, so checking only for paths outside wouldn't refuse
    // the third target.
    symlinkSync(target, join(repo, ".claude-uploads"));
    const before = readdirSync(join(repo, ".git/hooks"));
    await expect(storeWorktreeUpload(repo, "a.png", bytes)).rejects.toMatchObject({
      statusCode: 403,
      message: `.claude-uploads leads out of ${repo}. Nothing was written there.`,
    });
    expect(readdirSync(join(repo, "../outside"))).toEqual([]);
    expect(existsSync(join(repo, "../missing"))).toBe(false);
    expect(readdirSync(join(repo, ".git/hooks"))).toEqual(before);
  });
});
