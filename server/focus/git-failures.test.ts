import { mkdtempSync, readdirSync, rmSync, writeFileSync } from "node:fs";
import { join } from "node:path";
import { expect, it, vi } from "vitest";
import { defaultConfig } from "../../common/records/default-config.js";
import { answerTool, git, makeRepo, openPlace } from "../../test/bench/index.js";
import { createAppCaller } from "../api/app-router.js";
import { createServerContext } from "../boot/create-server-context.js";
import { approveFolder, folderTrustState } from "../store/trust/folder-trust.js";
import { listRepoFiles } from "./lists/all-files.js";

/** Git calls run side by side, so each takes its number by making a folder. */
const SCRIPT = `#!/bin/sh
n=1; until mkdir "$CALLS/$n" 2>/dev/null; do n=$((n + 1)); done
if [ -e "$CALLS/fails-$n" ]; then echo "fatal: unable to write: No space left on device" >&2; exit 128; fi
PATH="\${PATH#*:}" exec git "$@"
`;

it("takes no failure of git for an empty answer, whichever call it is", async () => {
  const place = openPlace({ apply: true });
  answerTool(place, { tool: "gh", args: [], exit: 1, stderr: "not signed in" });
  const repo = await makeRepo({
    place,
    origin: true,
    files: { "app/a": "a\n", "app/.gitignore": "*.log\n", b: "b", ".gitignore": "key\n" },
  });
  const folder = join(repo, "app");
  await approveFolder(repo, (await folderTrustState(repo)).fingerprint);
  const ctx = createServerContext(defaultConfig());
  const { id: sessionId } = await (await ctx.getFocusStore()).createFrom("", { workingProjectDir: folder });
  const { git: changes, files, turns } = createAppCaller(ctx).focus;
  const { log, snapshots } = (await ctx.getFocusWorkspace()).recordsOf({
    id: sessionId,
    workingProjectDir: folder,
  });
  // A snapshot holds what only the repository ignores, and no restore may touch it.
  writeFileSync(join(folder, "key"), "old");
  await snapshots.capture("session");
  const turn = await log.begin({ kind: "turn" });
  writeFileSync(join(folder, "a"), "// TODO b\n");
  writeFileSync(join(folder, "x.log"), "b");
  writeFileSync(join(folder, "key"), "new");
  await log.end(turn);
  writeFileSync(join(repo, "b"), "c");
  await git(repo, "add", "b");

  const search = { query: "b", regex: false, caseSensitive: true, wholeWord: false };
  const text = (compare: "unstaged" | "staged" | "branch" | "turn" | "session") =>
    [`text of ${compare}`, () => changes.texts({ sessionId, path: "a", compare })] as const;
  const questions: (readonly [string, () => Promise<unknown>])[] = [
    ["status", () => changes.status({ sessionId })],
    ["github", () => changes.github({ sessionId })],
    ["todos", () => changes.addedTodos({ sessionId })],
    ["branches", () => changes.branches({ sessionId })],
    ["published", () => changes.amendWarning({ sessionId })],
    ["last message", () => changes.lastMessage({ sessionId })],
    ["changes of the branch", () => changes.branchChanges({ sessionId })],
    ["changes of the turn", () => changes.changedSince({ sessionId, ref: "turn" })],
    ["changes of the session", () => changes.changedSince({ sessionId, ref: "session" })],
    ["preview", () => turns.preview({ sessionId, turn, at: "start" })],
    ["files", () => listRepoFiles(folder)],
    ["search", () => files.search({ sessionId, ...search })],
    ["tree", async () => (await files.listDir({ sessionId, path: "" })).entries.map(({ name }) => name)],
    ...(["unstaged", "staged", "branch", "turn", "session"] as const).map(text),
  ];
  // How many lines a file has may be unknown, and then it says so.
  const textOf = (answer: unknown) =>
    JSON.stringify(answer, (key, value) => (key === "added" || key === "removed" ? undefined : value));
  const truths = await Promise.all(questions.map(async ([, question]) => textOf(await question())));

  const program = join(place.binDir, "git");
  writeFileSync(program, SCRIPT, { mode: 0o755 });
  const lies: unknown[] = [];
  for (const [at, [name, question]] of questions.entries()) {
    // Until it is answered with fewer calls.
    for (let nth = 1, isOver = false; !isOver; nth++) {
      // A folder for each try: what the last one began may still run.
      const calls = mkdtempSync(join(place.root, "calls-"));
      vi.stubEnv("CALLS", calls);
      writeFileSync(join(calls, `fails-${nth}`), "");
      const answer = await question().catch((error: Error) => error);
      isOver = readdirSync(calls).length - 1 < nth;
      const isTrue = answer instanceof Error || textOf(answer) === truths[at];
      if (!isTrue) lies.push([name, nth, answer]);
    }
  }
  rmSync(program);
  expect(lies).toEqual([]);
}, 120_000);
