/*
 * Tests the file requests through the app's own caller, against real files, symlinks, pipes and
 * git repositories in a sandbox. Before each test, a new context and a session with an empty
 * working folder are set up and shared through the variables below. Tests that need a repository
 * replace `folder` and must point the session to it as well. Formatters are played by small shell
 * scripts, put where the detection looks for the real programs.
 */
import {
  chmodSync,
  mkdirSync,
  readdirSync,
  readFileSync,
  statSync,
  symlinkSync,
  writeFileSync,
} from "node:fs";
import { join } from "node:path";
import { beforeEach, describe, expect, it } from "vitest";
import { defaultConfig } from "../../../common/records/default-config.js";
import { makeRepo, openSandbox, type Sandbox } from "../../../test/bench/index.js";
import { createAppCaller } from "../../api/app-router.js";
import type { ServerContext } from "../../api/context.js";
import { createServerContext } from "../../boot/create-server-context.js";
import { runProcess } from "../../lib/process/run-process.js";
import { FocusLockedError } from "../errors.js";
import { contentHash } from "./read-file.js";
import { resolveInWorkspace } from "./workspace-path.js";

let sandbox: Sandbox;
let folder: string;
let sessionId: string;
let ctx: ServerContext;
let files: ReturnType<typeof createAppCaller>["focus"]["files"];

beforeEach(async () => {
  sandbox = openSandbox({ apply: true });
  folder = join(sandbox.root, "work");
  mkdirSync(folder);
  ctx = createServerContext(defaultConfig());
  files = createAppCaller(ctx).focus.files;
  const store = await ctx.getFocusStore();
  sessionId = (await store.createFrom("", { workingProjectDir: folder })).id;
});

/**
 * These helpers read `folder` and `sessionId` when they are called, so they also work after a test
 * has replaced `folder`.
 */
const at = (path: string) => join(folder, path);
const hashOf = (path: string) => contentHash(readFileSync(at(path)));
/**
 * A `baseHash` of null says that the editor knows of no such file, so by default this creates one.
 * `more` comes last so that it can override that.
 */
const save = (path: string, content: string, more: object = {}) =>
  files.writeFile({ sessionId, path, content, baseHash: null, eol: "lf", ...more });

describe("paths", () => {
  it.each([
    ["../x", "outside"],
    ["a/../../x", "outside"],
    ["/etc/passwd", "invalid"],
    ["C:\\x", "invalid"],
    ["a/-rf", "invalid"],
    ["a\0", "invalid"],
    ["out/hosts", "outside"],
  ])("refuses %j as %s", async (path, reason) => {
    // Makes `out/hosts` lead to `/etc/hosts`. That path has no `..` in it, so only following the
    // symlink shows that it is outside.
    symlinkSync("/etc", at("out"));
    await expect(resolveInWorkspace(folder, path)).rejects.toMatchObject({ reason });
  });

  it.each([
    [".git/config", "Refusing to write inside a .git folder"],
    ["sub/.GIT/x", "Refusing to write inside a .git folder"],
    ["", "Cannot write the working directory itself"],
  ])("writes nothing to %j", async (path, message) => {
    await expect(save(path, "x")).rejects.toMatchObject({ code: "BAD_REQUEST", message });
  });

  it.runIf(process.platform !== "win32")("treats a backslash as part of the name", async () => {
    // The name `d\f.txt` in the working folder and the file `f.txt` in `d` differ only by the kind
    // of slash. If the backslash counted as a separator, the wrong one would be deleted and the
    // first would still be listed.
    mkdirSync(at("d"));
    for (const name of ["d\\f.txt", "d/f.txt"]) writeFileSync(at(name), "");
    await files.delete({ sessionId, path: "d\\f.txt" });
    expect(readdirSync(folder).concat(readdirSync(at("d")))).toEqual(["d", "f.txt"]);
  });
});

describe("reading", () => {
  // The last case is one byte more than 2 MiB (2 * 1,024 * 1,024 = 2,097,152). A CRLF text may end
  // in a single line feed and stay editable, but a different line end further up makes it
  // read-only.
  it.each<[string, string | Buffer, object]>([
    ["lf", "a\nb", { content: "a\nb", eol: "lf", readOnly: false }],
    ["crlf", "a\r\nb\r\n", { content: "a\nb\n", eol: "crlf", readOnly: false }],
    ["crlf and a line feed at the end", "a\r\nb\n", { readOnly: false }],
    ["mixed line ends", "a\r\nb\nc", { readOnly: "mixed" }],
    ["a carriage return alone", "a\rb\n", { readOnly: "mixed" }],
    ["another encoding", Buffer.from("gr\xfcn", "latin1"), { readOnly: "encoding" }],
    ["a byte order mark", "\uFEFFa", { content: "\uFEFFa", readOnly: false }],
    ["too much to edit", "a".repeat(2_097_153), { readOnly: "large" }],
  ])("returns a text with %s", async (_, text, expected) => {
    writeFileSync(at("f"), text);
    expect(await files.readFile({ sessionId, path: "f" })).toMatchObject({ kind: "text", ...expected });
  });

  it("refuses to open pipes, even many at once, and broken symlinks", async () => {
    await runProcess("mkfifo", [at("pipe")]);
    // Opening a pipe to read it normally blocks until something writes to it. Six requests are
    // more than the four threads that Node uses for file work by default, so blocked ones would
    // hold up other file access too.
    const asked = Array.from({ length: 6 }, () => files.readFile({ sessionId, path: "pipe" }));
    for (const { status, ...rest } of await Promise.allSettled(asked))
      expect([status, rest]).toMatchObject([
        "rejected",
        { reason: { message: "That is not a regular file" } },
      ]);
    symlinkSync("gone", at("dangling"));
    await expect(files.readFile({ sessionId, path: "dangling" })).rejects.toThrow(
      "That is not a regular file",
    );
  });
});

describe("saving", () => {
  // `a\r\nb\n` is the hard case: the save names a single `eol` for the whole text, yet the last
  // line feed must not become CRLF.
  it.each(["a\nb\n", "a\r\nb", "a\r\nb\n", "\uFEFFa\n", "𝄞 grün\r\n", ""])(
    "keeps %j exactly as it was",
    async (text) => {
      writeFileSync(at("f"), text);
      // The usual umask of 022 would take the group's write permission from a new file. With 775,
      // the test notices if a save doesn't restore the mode.
      chmodSync(at("f"), 0o775);
      const read = await files.readFile({ sessionId, path: "f" });
      if (read.kind !== "text") throw new Error("no text");
      const saved = await save("f", read.content, { baseHash: read.hash, eol: read.eol });
      // The bytes are the same as before, so the hash must be too.
      expect([readFileSync(at("f"), "utf8"), saved.hash]).toEqual([text, read.hash]);
      expect(statSync(at("f")).mode & 0o777).toBe(0o775);
    },
  );

  it("refuses the second of two windows that edited the same text", async () => {
    writeFileSync(at("f"), "old");
    // Both saves start from the hash of "old". Whichever writes first changes it, so the other no
    // longer matches.
    const baseHash = hashOf("f");
    const answers = await Promise.allSettled(["one", "two"].map((text) => save("f", text, { baseHash })));
    const refused = answers.filter(({ status }) => status === "rejected");
    expect(refused).toHaveLength(1);
    // Either save may win, so the expected hash is taken from what is on disk afterwards.
    expect(refused[0]).toMatchObject({
      reason: { code: "CONFLICT", cause: { cause: { type: "FILE_CONFLICT", currentHash: hashOf("f") } } },
    });
  });

  it("refuses the second of two windows that create the same file", async () => {
    const answers = await Promise.allSettled(["one", "two"].map((text) => save("new", text)));
    expect(answers.map(({ status }) => status).sort()).toEqual(["fulfilled", "rejected"]);
    // The winner's hash must match the file, which shows that the refused save didn't replace the
    // text.
    expect(answers).toContainEqual({ status: "fulfilled", value: { hash: hashOf("new"), formatter: null } });
    expect(readdirSync(folder)).toEqual(["new"]);
  });

  it("doesn't overwrite text that the editor hasn't read, and leaves no temporary files", async () => {
    writeFileSync(at("f"), "theirs");
    // The default `baseHash` of null doesn't fit a file that exists. The error carries the current
    // hash.
    await expect(save("f", "mine")).rejects.toMatchObject({
      cause: { cause: { currentHash: hashOf("f") } },
    });
    // A hash that isn't null claims that the file was read before, so a missing file counts as
    // deleted and not as new.
    const baseHash = "0".repeat(40);
    await expect(save("gone", "mine", { baseHash })).rejects.toMatchObject({
      message: "The file was deleted on disk",
      cause: { cause: { currentHash: null } },
    });
    writeFileSync(at("f"), "a\r\nb\nc");
    // The hash is right this time, so only the mixed line ends can cause the refusal.
    await expect(save("f", "x", { baseHash: hashOf("f") })).rejects.toThrow("mixes CRLF and LF");
    expect(readdirSync(folder)).toEqual(["f"]);
  });

  it("checks again right before writing whether an agent is working on the file", async () => {
    writeFileSync(at("f"), "old");
    const workspace = await ctx.getFocusWorkspace();
    let asked = 0;
    // Lets the first check pass and fails from the second on. The save is therefore refused only
    // if it asks again after the first check.
    workspace.assertFileWritable = async () => {
      asked += 1;
      if (asked > 1) throw new FocusLockedError("f");
    };
    await expect(save("f", "new", { baseHash: hashOf("f") })).rejects.toMatchObject({
      code: "CONFLICT",
      message: "Claude is working on f; try again when it finishes",
      cause: { cause: { type: "FOCUS_LOCKED" } },
    });
    expect(readFileSync(at("f"), "utf8")).toBe("old");
  });
});

describe("listing", () => {
  it("shows folders first, with the git status of each entry", async () => {
    folder = await makeRepo({
      sandbox,
      files: { "src/a/b.php": "1", "Übersicht.md": "1", "z.md": "1", ".gitignore": "*.log\n" },
    });
    // The session still has the folder from `beforeEach`, so it must be moved to the repository.
    await (await ctx.getFocusStore()).updateSetup(sessionId, { workingProjectDir: folder });
    for (const [path, text] of [
      ["src/a/b.php", "2"],
      ["new.txt", ""],
      ["x.log", ""],
    ] as const)
      writeFileSync(at(path), text);
    // No rule in `.gitignore` names this folder. It counts as ignored because of its name alone.
    mkdirSync(at("node_modules"));
    // Points out of the working folder, so it is listed as a file without a size. Git sees the
    // link itself as a new file.
    symlinkSync("/etc/hosts", at("link"));
    const { entries, repo } = await files.listDir({ sessionId, path: "" });
    expect(repo).toBe(true);
    // `src` has no letter of its own but is dirty, because `src/a/b.php` changed two levels down.
    // `.gitignore` has 6 bytes, `*.log` and a line feed. `Übersicht.md` must sort between
    // `new.txt` and `x.log`, not after `z.md` as it would by character code.
    expect(entries.map(({ name, git, ignored, dirty, size }) => [name, git, ignored, dirty, size])).toEqual([
      ["node_modules", null, true, false, null],
      ["src", null, false, true, null],
      [".gitignore", null, false, false, 6],
      ["link", "U", false, false, null],
      ["new.txt", "U", false, false, 0],
      ["Übersicht.md", null, false, false, 1],
      ["x.log", null, true, false, 0],
      ["z.md", null, false, false, 1],
    ]);
  });
});

describe("renaming and deleting", () => {
  it("changes symlinks, not their targets", async () => {
    writeFileSync(at("target"), "text");
    symlinkSync("target", at("link"));
    // Neither `deep` nor `deep/er` exists yet, so renaming has to create them. The next rename
    // then fails because `deep` is taken.
    await files.rename({ sessionId, from: "link", to: "deep/er/link" });
    await expect(files.rename({ sessionId, from: "target", to: "deep" })).rejects.toMatchObject({
      code: "CONFLICT",
      message: "That name already exists",
    });
    await files.delete({ sessionId, path: "deep/er/link" });
    await expect(files.delete({ sessionId, path: "deep/er/link" })).rejects.toThrow("Nothing to delete");
    expect(readFileSync(at("target"), "utf8")).toBe("text");
  });
});

describe("formatting on save", () => {
  // An empty `.prettierrc` is enough, because the detection only asks whether it exists. Calling
  // this again replaces the script, which keeps its executable mode.
  const prettier = async (script: string) => {
    mkdirSync(at("node_modules/.bin"), { recursive: true });
    writeFileSync(at(".prettierrc"), "");
    writeFileSync(at("node_modules/.bin/prettier"), `#!/bin/sh\n${script}\n`, { mode: 0o755 });
  };
  // Names the file after the length of the text: "a" goes to `1.js` and "ab" to `2.js`. Texts of
  // different lengths thus create new files, as the default `baseHash` requires.
  const format = (content: string) => save(`${content.length}.js`, content, { format: true });

  it("runs a program in the folder only after the user allowed it, and asks again if it has changed", async () => {
    await prettier("tr a-z A-Z");
    const binary = "node_modules/.bin/prettier";
    expect(await format("a")).toMatchObject({
      formatter: null,
      formatApproval: { name: "Prettier", binary },
    });
    // `x.js` doesn't exist. Its path only serves to find the formatter, and the approval then
    // holds for the program, whichever file it formats.
    await files.trustFormatter({ sessionId, path: "x.js" });
    expect(await format("ab")).toMatchObject({ formatter: "Prettier", content: "AB" });
    // The new script has another hash than the approved one, so the approval no longer counts.
    await prettier("tr a-z x");
    expect(await files.formatterFor({ sessionId, path: "x.js" })).toMatchObject({ needsApproval: true });
  });

  it.each([
    ["that is on", '{ "formatter": {} }', "Biome"],
    ["with comments that is off", '// no\n{ "formatter": { /* no */ "enabled": false } }', "Prettier"],
    ["with globs that is off", '{ "a": ["x/**", "**/y"], "formatter": { "enabled": false } }', "Prettier"],
  ])("uses the nearest formatter that is enabled, with a Biome %s", async (_, settings, name) => {
    await prettier("cat");
    mkdirSync(at("src"));
    writeFileSync(at("src/biome.json"), settings);
    // Lies above `src`, next to Prettier. The configuration in `src` selects Biome, and the search
    // for the program then climbs to this folder.
    writeFileSync(at("node_modules/.bin/biome"), "#!/bin/sh\ncat\n", { mode: 0o755 });
    expect((await files.formatterFor({ sessionId, path: "src/a.ts" })).name).toBe(name);
    // Markdown is only checked for Prettier, so the nearer `biome.json` has no effect here.
    expect((await files.formatterFor({ sessionId, path: "src/a.md" })).name).toBe("Prettier");
  });

  // The second script reads its input and exits with 0 but prints nothing. Taking that as a result
  // would empty the file.
  it.each([
    ["fails", "echo 'bad comma' >&2; exit 2", "Prettier: bad comma"],
    ["prints nothing", "cat >/dev/null", "Prettier returned nothing"],
  ])("saves the typed text if the formatter %s", async (_, script, formatError) => {
    await prettier(script);
    await files.trustFormatter({ sessionId, path: "x.js" });
    expect(await format("abc")).toMatchObject({ formatter: "Prettier", formatError });
    expect(readFileSync(at("3.js"), "utf8")).toBe("abc");
  });

  it("returns the new text of a formatter that rewrites the file", async () => {
    mkdirSync(at("vendor/bin"), { recursive: true });
    writeFileSync(at("pint.json"), "{}");
    // Pint has no arguments of its own here, so `$1` is the saved file. The script rewrites it on
    // disk, and the answer must hold the text and hash from after that.
    writeFileSync(at("vendor/bin/pint"), '#!/bin/sh\necho formatted > "$1"\n', { mode: 0o755 });
    await files.trustFormatter({ sessionId, path: "x.php" });
    const answer = await save("x.php", "typed", { format: true });
    expect(answer).toEqual({ formatter: "Pint", content: "formatted\n", hash: hashOf("x.php") });
  });

  it("never runs a formatter that is committed to the repository", async () => {
    const script = { "node_modules/.bin/prettier": "#!/bin/sh\ntouch ran\n", ".prettierrc": "" };
    folder = await makeRepo({ sandbox, files: script });
    // A program that isn't executable would not be found at all, and the refusal could not be
    // tested.
    chmodSync(at("node_modules/.bin/prettier"), 0o755);
    await (await ctx.getFocusStore()).updateSetup(sessionId, { workingProjectDir: folder });
    expect((await format("a")).formatError).toContain("is committed to the repository");
    await expect(files.trustFormatter({ sessionId, path: "x.js" })).rejects.toThrow("committed");
    // The script would create `ran` in the folder it runs in, so its absence shows that the script
    // never started.
    expect(readdirSync(folder)).not.toContain("ran");
  });
});
