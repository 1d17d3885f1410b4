import { cp, readFile, rm, utimes } from "node:fs/promises";
import { join } from "node:path";
import { expect, it } from "vitest";
import { git } from "../../../test/bench/index.js";
import { isThere, openCardProject } from "../../../test/flows/card-work.fixture.js";
import { approveCard } from "../../agents/completion/approve-card.js";
import { commit, write } from "../../agents/merging/card.fixture.js";
import { contentOf } from "../../agents/worktrees/worktree-content.js";
import { getBundledSkillsDir, getOlderWorktreesPath } from "../../store/paths.js";
import { recordOlderFiles } from "./record-older-files.js";

const SKILL = ".claude/skills/project-architect";
const LAB = ".voxbury/blueprints/shop.md";
const HIDDEN = ["SOURCE-EMAIL.md", "email-assets/", "review-files/", `${SKILL}/`, ".claude-uploads/"];

it("records files that earlier versions put into worktrees, and no longer hides the user's files", async () => {
  const { ctx, slug, folder, leave, sandbox } = await openCardProject();
  const exclude = join(folder, ".git/info/exclude");
  await write(folder, { ".git/info/exclude": ["*.log", ...HIDDEN, ""].join("\n") });
  await commit(folder, { [LAB]: "committed" });
  const [same, adapted] = [await leave(), await leave()];
  for (const { workspace } of [same, adapted]) {
    await git(workspace, "update-index", "--skip-worktree", LAB);
    const files = { "SOURCE-EMAIL.md": "mail", ".claude-uploads/1-a.png": "a", [LAB]: "newer" };
    await write(workspace, files);
    await cp(join(getBundledSkillsDir(), "project-architect"), join(workspace, SKILL), { recursive: true });
  }
  await write(adapted.workspace, {
    "email-assets/logo.png": "logo",
    [`${SKILL}/SKILL.md`]: "ours",
    [LAB]: "mine",
  });
  const later = new Date(Date.now() + 60_000);
  for (const file of [LAB, "SOURCE-EMAIL.md"]) await utimes(join(adapted.workspace, file), later, later);

  await recordOlderFiles(Date.now());
  expect(await readFile(exclude, "utf8")).toBe("*.log\nSOURCE-EMAIL.md\n.claude-uploads/\n");
  for (const { workspace } of [same, adapted]) expect(await git(workspace, "status", "--porcelain")).toBe("");
  const { newFiles, ignored, hidden } = await contentOf(adapted.workspace);
  expect({ newFiles, ignored, hidden }).toEqual({
    newFiles: [],
    ignored: [`${SKILL}/SKILL.md`, "SOURCE-EMAIL.md", "email-assets/logo.png"],
    hidden: [LAB],
  });
  expect(await approveCard(ctx, slug, same.id)).toEqual({
    ok: true,
    merged: expect.anything(),
    push: expect.anything(),
  });
  expect(await isThere(same.workspace)).toBe(false);

  // The exclude file is cleaned up only once. From now on, such a line is the user's own.
  await write(folder, { ".git/info/exclude": "email-assets/\n" });
  await recordOlderFiles(Date.now());
  expect(await readFile(exclude, "utf8")).toBe("email-assets/\n");

  // While the disk with the worktrees isn't connected, the lines stay. Otherwise an agent in one of these worktrees
  // would commit a mail.
  await rm(getOlderWorktreesPath());
  await rm(sandbox.worktreeDir, { recursive: true });
  await recordOlderFiles(Date.now());
  expect(await readFile(exclude, "utf8")).toBe("email-assets/\n");
  expect(JSON.parse(await readFile(getOlderWorktreesPath(), "utf8"))).toEqual({ since: expect.any(Number) });
});
