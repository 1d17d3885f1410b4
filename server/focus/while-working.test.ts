/*
 * Holds a scripted agent in the middle of a turn and calls the app's procedures meanwhile, first
 * those that must be refused and then those that may go on. The calls go through an in-process
 * caller on the same context as the session. The checks only mean something between the agent
 * reaching its waiting step and `releaseAgent`. After the release, the test checks that the
 * agent's write arrived and that staging works again.
 */
import { readFileSync, symlinkSync, writeFileSync } from "node:fs";
import { join } from "node:path";
import { expect, it } from "vitest";
import { agentEvent, git, makeRepo, releaseAgent, toolCalls } from "../../test/bench/index.js";
import { createAppCaller } from "../api/app-router.js";
import { contentHash } from "./files/read-file.js";
import { openFocus } from "./manager/manager.fixture.js";

it("refuses changes to files that the agent is working on, and allows others", async () => {
  const { ctx, sandbox, store, live, id: sessionId, begin } = await openFocus();
  const files = { "src/app.php": "old\n", "b.txt": "b\n" };
  const repo = await makeRepo({ sandbox, origin: true, files, run: ["branch other"] });
  symlinkSync("src/app.php", join(repo, "link"));
  // The agent has only read the file while it waits for "go"; the write comes after. The refusals
  // therefore can't depend on a change that is already on disk.
  const prompt = "read: src/app.php\nuntil: go\nwrite: src/app.php new";
  await store.updateSetup(sessionId, { workingProjectDir: repo, frontloadedContext: prompt });
  await begin();
  const { focus } = createAppCaller(ctx);
  // Waits for the script to reach its second step, so that the read is certain to have happened.
  await agentEvent(sandbox.agentDir, "order", ({ verb }) => verb === "until");
  await expect.poll(() => live.turnState(sessionId), { timeout: 30_000 }).toBe("working");

  // Compared again after the refusals. With `--branch`, a switch or a pull would show up too, not
  // just changed files.
  const before = await git(repo, "status", "--porcelain", "--branch");
  const save = (path: string) => {
    // Hashes what is on disk now, so an outdated base can't be the reason for a refusal. For
    // "link" this reads the file behind it.
    const baseHash = contentHash(readFileSync(join(repo, path)));
    return focus.files.writeFile({ sessionId, path, content: "mine\n", baseHash, eol: "lf" });
  };
  const onFile = "Claude is working on src/app.php; try again when it finishes";
  const inFolder = "Claude is working; try again when it finishes";
  const merge = { sessionId, number: 1, method: "merge", deleteBranch: true } as const;
  // A file counts as the agent's under its own path, through a symlink and inside a renamed
  // folder. Git actions and restoring a turn get the general sentence, even if they name a path.
  for (const [refusal, attempt] of [
    [onFile, () => save("src/app.php")],
    [onFile, () => save("link")],
    [onFile, () => focus.files.rename({ sessionId, from: "src", to: "lib" })],
    [inFolder, () => focus.git.stage({ sessionId, paths: ["link"] })],
    [inFolder, () => focus.git.commit({ sessionId, message: "x", amend: false })],
    [inFolder, () => focus.git.switch({ sessionId, name: "other" })],
    [inFolder, () => focus.git.pull({ sessionId })],
    [inFolder, () => focus.git.prMerge(merge)],
    [inFolder, () => focus.turns.restore({ sessionId, turn: 1, at: "start" })],
  ] as const)
    await expect(attempt()).rejects.toMatchObject({ code: "CONFLICT", message: refusal });
  expect(await git(repo, "status", "--porcelain", "--branch")).toBe(before);
  expect(toolCalls(sandbox, "gh")).toEqual([]);

  expect(await focus.files.readFile({ sessionId, path: "link" })).toMatchObject({ content: "old\n" });
  const search = { query: "old", regex: false, caseSensitive: true, wholeWord: false };
  expect((await focus.files.search({ sessionId, ...search })).files).toHaveLength(1);
  expect(await focus.git.fetch({ sessionId })).toMatchObject({ ok: true });
  expect(await focus.git.push({ sessionId })).toMatchObject({ ok: true });
  // Passes if it doesn't throw, because the agent hasn't touched this file.
  await save("b.txt");

  releaseAgent(sandbox.agentDir, "go");
  await expect.poll(() => live.turnState(sessionId), { timeout: 30_000 }).toBe("idle");
  expect(readFileSync(join(repo, "src/app.php"), "utf8")).toBe("new\n");
  writeFileSync(join(repo, "c.txt"), "");
  expect(await focus.git.stage({ sessionId, paths: ["c.txt"] })).toMatchObject({ ok: true });
});
