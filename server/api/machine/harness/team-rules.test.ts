/*
 * Runs the harness's setup.sh twice in a sandbox home and checks which rule files the second run
 * updates. Both runs ship the same five names, first with "One." and then with "Two."; each name
 * stands for one state of the user's copy, such as edited or deleted.
 */
import { execFile } from "node:child_process";
import { cp, mkdir, readFile, rm, symlink, writeFile } from "node:fs/promises";
import { join } from "node:path";
import { promisify } from "node:util";
import { expect, it } from "vitest";
import { openSandbox } from "../../../../test/bench/index.js";

const run = promisify(execFile);

it("updates the team's rules, and keeps what a user has changed there", async () => {
  const { home } = openSandbox({ apply: true });
  const [harness, rules] = [join(home, "harness"), join(home, ".claude/rules")];
  await cp(join(import.meta.dirname, "../../../../resources/harness/repo"), harness, { recursive: true });
  // Takes out the harness's own rules, so that just the five files of this test are shipped.
  await rm(join(harness, "rules"), { recursive: true });
  await Promise.all(
    [harness, rules].map((folder) =>
      mkdir(join(folder, folder === harness ? "rules" : "."), { recursive: true }),
    ),
  );
  const ship = (text: string) =>
    Promise.all(
      ["own", "changed", "removed", "linked", "plain"].map((name) =>
        writeFile(join(harness, `rules/${name}.md`), text),
      ),
    );
  // Passes a short environment, so that the script gets the sandbox as its home and not the
  // developer's own.
  const setUp = () =>
    run("bash", [join(harness, "setup.sh")], {
      env: { PATH: process.env.PATH, HOME: home, CLAUDE_CONFIG_DIR: join(home, ".claude") },
    });
  const read = (name: string) => readFile(join(rules, `${name}.md`), "utf8").catch(() => null);

  await writeFile(join(rules, "own.md"), "Mine.");
  await symlink(join(harness, "rules/linked.md"), join(rules, "linked.md"));
  await ship("One.");
  await setUp();
  await writeFile(join(rules, "changed.md"), "One. Always answer in Dutch.");
  await rm(join(rules, "removed.md"));
  await ship("Two.");
  await setUp();
  // Null means that the deleted file didn't come back.
  expect(await Promise.all(["own", "changed", "removed", "linked", "plain"].map(read))).toEqual([
    "Mine.",
    "One. Always answer in Dutch.",
    null,
    "Two.",
    "Two.",
  ]);
});
