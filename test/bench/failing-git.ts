import { mkdtempSync, readdirSync, rmSync, writeFileSync } from "node:fs";
import { join } from "node:path";
import { vi } from "vitest";
import type { Sandbox } from "./sandbox.js";

/** Git calls run in parallel, so each creates a folder to get its own number. */
const SCRIPT = `#!/bin/sh
n=1; until mkdir "$CALLS/$n" 2>/dev/null; do n=$((n + 1)); done
if [ -e "$CALLS/fails-$n" ]; then echo "fatal: unable to write: No space left on device" >&2; exit 128; fi
PATH="\${PATH#*:}" exec git "$@"
`;

export type Question = readonly [name: string, ask: () => Promise<unknown>];

/**
 * Asks each question again and again, while a different call of git fails each time. Returns the answers that were
 * wrong without reporting an error. The sandbox must be opened with `apply`.
 */
export async function findUnreportedGitFailures(
  sandbox: Sandbox,
  questions: readonly Question[],
  /** Returns undefined if the answer itself reports the failure. */
  textOf: (answer: unknown) => string | undefined = JSON.stringify,
): Promise<unknown[]> {
  const truths = await Promise.all(questions.map(async ([, ask]) => textOf(await ask())));
  const program = join(sandbox.binDir, "git");
  writeFileSync(program, SCRIPT, { mode: 0o755 });
  const lies: unknown[] = [];
  for (const [at, [name, ask]] of questions.entries()) {
    // Ends when the question needs fewer than `nth` calls of git.
    for (let nth = 1, isOver = false; !isOver; nth++) {
      // Each try has its own folder, because calls from the last one may still be running.
      const calls = mkdtempSync(join(sandbox.root, "calls-"));
      vi.stubEnv("CALLS", calls);
      writeFileSync(join(calls, `fails-${nth}`), "");
      const answer = await ask().catch((error: Error) => error);
      isOver = readdirSync(calls).length - 1 < nth;
      const text = answer instanceof Error ? undefined : textOf(answer);
      if (text !== undefined && text !== truths[at]) lies.push([name, nth, answer]);
    }
  }
  rmSync(program);
  return lies;
}
