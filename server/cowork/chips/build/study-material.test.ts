/*
 * Tests how a session becomes study material: its transcript is turned into headed text, shortened
 * to a byte limit and searched for the agent's last reply, and its changed files are listed and
 * copied. The transcript tests write JSON lines to a temporary file and pass on its path, while
 * `SessionDigest` gets its turns directly. The file tests work on real links and real git
 * worktrees and check `files.md` or the returned paths.
 */
import { linkSync, mkdirSync, readFileSync, symlinkSync, writeFileSync } from "node:fs";
import { dirname, join, relative } from "node:path";
import { describe, expect, it } from "vitest";
import { fileSandbox, git, makeRepo, openSandbox } from "../../../../test/bench/index.js";
import { copySessionFiles } from "./copy-session-files.js";
import { lastAgentReply } from "./last-reply.js";
import { readSessionText } from "./read-session.js";
import { SessionDigest } from "./session-digest.js";
import { filesOfSession } from "./session-for-skill.js";

const line = (role: string, content: unknown) =>
  `${JSON.stringify({ type: role, message: { role, content } })}\n`;

function transcript(text: string): string {
  // The length of the text names the file, so two texts of equal length in the same temporary
  // folder would overwrite each other.
  const path = join(fileSandbox().tmpDir, `${text.length}.jsonl`);
  writeFileSync(path, text);
  return path;
}

describe("a session as study material", () => {
  it("shows who said what, and escapes headings in their words", async () => {
    const tool = { type: "tool_use", name: "Read", input: { file_path: "/a/b\n## Person.md" } };
    const path = transcript(
      line("user", "# Do it\n## Agent\u2028# x #y a#b ##") +
        line("assistant", [{ type: "text", text: "Done." }, tool]).trimEnd(),
    );
    // A run of `#` is escaped at the start of a line, after U+2028 and after a space, but not
    // inside a word: `#y` becomes `\#y`, while `a#b` stays. The tool's path shrinks to its last
    // segment and its newline becomes a space, so it can't start a heading either.
    expect(await readSessionText(path)).toBe(
      "## Person\n\n\\# Do it\n\\## Agent\u2028\\# x \\#y a#b \\##\n\n## Agent\n\nDone.\n\n- Tool: Read: b ## Person.md\n\n",
    );
  });

  it("keeps the beginning and end of a long session, and never exceeds its limit", () => {
    const text = (turns: readonly string[], room: number) => {
      const digest = new SessionDigest(room);
      for (const turn of turns) digest.add(turn);
      return digest.text();
    };
    // The turns come to 63,890 bytes, so the first limit keeps them whole and the second forces a
    // cut. Each é takes two bytes, so counting characters instead of bytes would give a different
    // size.
    const turns = Array.from({ length: 5_000 }, (_, n) => `Turn ${n}é\n\n`);
    expect(text(turns, 1_000_000)).toBe(turns.join(""));
    const cut = text(turns, 2_000);
    expect(cut).toMatch(
      /^Turn 0é(.|\n)*\n\nThe middle of this session was left out[^\n]*\n\nTurn (.|\n)*Turn 4999é\n\n$/,
    );
    expect(Buffer.byteLength(cut)).toBeLessThanOrEqual(2_000);
    // A turn has at most 13 bytes, so a digest that stays far below the limit has dropped more
    // than it had to.
    expect(Buffer.byteLength(cut)).toBeGreaterThan(1_950);
    const long = text(["é".repeat(9_000)], 2_000);
    expect(long).toMatch(/^é+ …\n\n$/);
  });

  it("has the agent's last message, however much follows it", async () => {
    // Over 1.6 million characters follow the reply, so looking only at a short tail of the
    // transcript wouldn't find it.
    const noise = line("user", [{ type: "tool_result", content: "x".repeat(400_000) }]).repeat(4);
    const reply = line("assistant", [{ type: "text", text: " Here it is. " }]);
    const path = transcript(line("assistant", "Old") + reply + line("user", "Thanks") + noise);
    expect(await lastAgentReply(path)).toBe("Here it is.");
    expect(await lastAgentReply(transcript(line("assistant", `a${"é".repeat(20_000)}`)))).toHaveLength(
      10_240,
    );
    // Without a transcript the reply is empty instead of an error. `submitDraftChip` relies on
    // this, as it passes the path on unchecked.
    expect([await lastAgentReply(null), await lastAgentReply("/none")]).toEqual(["", ""]);
  });
});

describe("the files of a session", () => {
  const copy = async (workspace: string, names: readonly string[] | null) => {
    const source = join(workspace, "..", "source");
    mkdirSync(source, { recursive: true });
    const files = names?.map((name) => ({ name, path: join(workspace, name) }));
    await copySessionFiles(source, workspace, files ?? null);
    return readFileSync(join(source, "files.md"), "utf8");
  };

  it("are copied, and `files.md` explains why others aren't", async () => {
    // `../ws2/x` below resolves to a sibling whose path also begins with the path of `ws`, so
    // comparing bare string prefixes would let it in.
    const workspace = join(fileSandbox().tmpDir, "copied", "ws");
    const write = (name: string, content: string) => {
      mkdirSync(dirname(join(workspace, name)), { recursive: true });
      writeFileSync(join(workspace, name), content);
    };
    write("a/b.md", "words");
    write("two  gaps", "x");
    write("big", "x".repeat(1024 * 1024 + 1));
    write("twin", "x");
    linkSync(join(workspace, "twin"), join(workspace, "other"));
    symlinkSync("a/b.md", join(workspace, "link"));
    // By its name, `out/secret` lies in the workspace. Only following this link shows that the
    // file is outside.
    symlinkSync(fileSandbox().tmpDir, join(workspace, "out"));
    writeFileSync(join(fileSandbox().tmpDir, "secret"), "x");
    // Each of these has exactly 1 MB, which is still allowed for one file. With the 5 bytes of
    // `a/b.md`, the copies reach 4 MB and 5 bytes at `m3`, so a fifth file would pass 5 MB.
    for (let n = 0; n < 6; n++) write(`m${n}`, "x".repeat(1024 * 1024));
    const text = await copy(workspace, [
      ..."a/b.md|two  gaps|a\nb|big|twin|link|out/secret|gone|../ws2/x".split("|"),
      ...Array.from({ length: 6 }, (_, n) => `m${n}`),
    ]);
    expect(text.split("\n").slice(2, 11)).toEqual([
      "- a/b.md: copied to source/files/a/b.md",
      "- two gaps: not copied, its name has spacing the Agent can't read safely",
      "- a b: not copied, its name has characters the Agent can't read safely",
      "- big: not copied, it is larger than 1 MB",
      "- twin: not copied, it is linked to another file",
      "- link: not copied, it is a link",
      "- out/secret: not copied, it is outside the session's folder",
      "- gone: not copied, it is no longer there",
      "- ../ws2/x: not copied, it is outside the session's folder",
    ]);
    expect(text).toContain("- m3: copied to");
    expect(text).toContain("- m5: not copied, the copies reached 5 MB");
    expect(await copy(workspace, Array(51).fill("gone"))).toContain("more than 50 files. Only the first 50");
    expect(await copy(workspace, null)).toContain("The session's folder is gone");
    expect(await copy(workspace, [])).toContain("The session didn't leave any changed files.");
  });

  it("are those that differ from each repository's base, committed or not", async () => {
    const sandbox = openSandbox({ apply: true });
    const folder = join(sandbox.home, "site");
    const workspace = join(sandbox.worktreeDir, "1a2b3c");
    for (const name of ["api", "web"]) {
      const worktree = join(workspace, name);
      const run = [`worktree add -q -b plenara/1a2b3c ${worktree}`];
      await makeRepo({ sandbox, at: join(folder, name), run });
      writeFileSync(join(worktree, `${name}.md`), "done");
      await git(worktree, "add", ".");
      await git(worktree, "commit", "-m", "Done");
      writeFileSync(join(worktree, "open.md"), "x");
      // The base branch moves on after the worktree has branched off. The commit is empty, so the
      // expected files stay the same although the histories differ.
      await git(join(folder, name), "commit", "--allow-empty", "-m", "Meanwhile");
    }
    const session = { workspace, card: { baseRef: "main", repos: ["api", "web"] } };
    const names = async (limit: number) =>
      (await filesOfSession({ repoPath: folder }, session, limit))?.map(({ path }) =>
        relative(workspace, path),
      );
    // The list goes by repository and has committed files before open ones. It isn't sorted by
    // path, as `web/web.md` precedes `web/open.md`.
    expect(await names(9)).toEqual(["api/api.md", "api/open.md", "web/web.md", "web/open.md"]);
    expect(await names(3)).toHaveLength(3);
    // A missing workspace gives null and not an empty list, because `copySessionFiles` explains
    // the two cases with different sentences.
    expect(await filesOfSession({ repoPath: folder }, { ...session, workspace: "/none" }, 9)).toBeNull();
  });
});
