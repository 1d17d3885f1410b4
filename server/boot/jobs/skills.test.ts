import { existsSync, mkdirSync, readFileSync, symlinkSync, writeFileSync } from "node:fs";
import { dirname, join } from "node:path";
import { beforeEach, describe, expect, it } from "vitest";
import { makeRepo, openSandbox, type Sandbox } from "../../../test/bench/index.js";
import { copyBundledSkillsToHome } from "./home-skills.js";
import { refreshWorktreeSkillCopies } from "./worktree-skills.js";

let sandbox: Sandbox;
let bundled: string;
beforeEach(() => {
  sandbox = openSandbox({ apply: true });
  bundled = join(sandbox.root, "skills");
  process.env.PLENARA_HARNESS_DIR = bundled;
  put(bundled, "dna/SKILL.md", "new");
  put(bundled, "dna/history/a.md", "shipped");
  put(bundled, "seo/SKILL.md", "new");
});

function put(root: string, path: string, text: string): void {
  mkdirSync(dirname(join(root, path)), { recursive: true });
  writeFileSync(join(root, path), text);
}
const read = (...path: string[]) => readFileSync(join(...path), "utf8");

describe("copyBundledSkillsToHome", () => {
  const home = () => join(sandbox.claudeConfigDir, "skills");

  it("keeps its own copies up to date, and doesn't change the user's skills", async () => {
    put(home(), "seo/SKILL.md", "mine");
    await copyBundledSkillsToHome(bundled);
    put(bundled, "dna/SKILL.md", "newer");
    await copyBundledSkillsToHome(bundled);
    expect([read(home(), "dna/SKILL.md"), read(home(), "seo/SKILL.md")]).toEqual(["newer", "mine"]);
  });

  it("replaces only broken symlinks that lead into the harness", async () => {
    mkdirSync(home());
    symlinkSync(join(sandbox.home, ".plenara/harness/vendor/dna"), join(home(), "dna"));
    symlinkSync(join(sandbox.home, "gone"), join(home(), "seo"));
    expect(await copyBundledSkillsToHome(bundled)).toEqual({ replacedDangling: ["dna"] });
    expect([existsSync(join(home(), "dna/SKILL.md")), existsSync(join(home(), "seo"))]).toEqual([
      true,
      false,
    ]);
  });

  it("installs nothing outside of a packaged build", async () => {
    await copyBundledSkillsToHome();
    expect(existsSync(home())).toBe(false);
  });
});

describe("refreshWorktreeSkillCopies", () => {
  const copy = (worktree: string) => join(sandbox.worktreeDir, worktree, ".claude/skills/dna");

  it("updates copies that nobody has changed, keeps what they have learned, and changes no others", async () => {
    const worktrees = ["stale", "current", "adapted", "extended", "written"];
    for (const worktree of worktrees) {
      put(copy(worktree), "SKILL.md", worktree === "written" ? "of the card" : "new");
      put(copy(worktree), "history/b.md", "learnt");
    }
    put(join(sandbox.worktreeDir, "stale/.claude/skills/own"), "SKILL.md", "of the project");
    expect(await refreshWorktreeSkillCopies()).toEqual({ scanned: 5, refreshed: 0, failed: [] });
    put(copy("adapted"), "SKILL.md", "our");
    put(copy("extended"), "tone.md", "");
    put(bundled, "dna/SKILL.md", "two");
    put(copy("current"), "SKILL.md", "two");
    expect(await refreshWorktreeSkillCopies()).toEqual({ scanned: 5, refreshed: 1, failed: [] });
    const texts = worktrees.map((worktree) => read(copy(worktree), "SKILL.md"));
    expect(texts).toEqual(["two", "two", "our", "new", "of the card"]);
    expect(read(copy("stale"), "history/b.md")).toBe("learnt");
    expect(existsSync(join(copy("stale"), "history/a.md"))).toBe(false);
    expect(read(sandbox.worktreeDir, "stale/.claude/skills/own/SKILL.md")).toBe("of the project");
    expect(await refreshWorktreeSkillCopies()).toMatchObject({ refreshed: 0 });
  });

  it("doesn't change a skill of the repository with the same name", async () => {
    const worktree = await makeRepo({
      at: join(sandbox.worktreeDir, "own"),
      files: { ".claude/skills/dna/SKILL.md": "of the repository" },
    });
    expect(await refreshWorktreeSkillCopies()).toMatchObject({ scanned: 1, refreshed: 0, failed: [] });
    expect(read(worktree, ".claude/skills/dna/SKILL.md")).toBe("of the repository");
  });

  it("doesn't change the target of a repository's symlink", async () => {
    const outside = join(sandbox.home, "skills");
    put(outside, "dna/SKILL.md", "mine");
    mkdirSync(join(sandbox.worktreeDir, "a/.claude"), { recursive: true });
    symlinkSync(outside, join(sandbox.worktreeDir, "a/.claude/skills"));
    expect(await refreshWorktreeSkillCopies()).toMatchObject({ scanned: 0, refreshed: 0 });
    expect(read(outside, "dna/SKILL.md")).toBe("mine");
  });
});
