import { mkdtempSync, readdirSync, rmSync, writeFileSync } from "node:fs";
import { join } from "node:path";
import { vi } from "vitest";
import type { Place } from "./place.js";

/** Git calls run side by side, so each takes its number by making a folder. */
const SCRIPT = `#!/bin/sh
n=1; until mkdir "$CALLS/$n" 2>/dev/null; do n=$((n + 1)); done
if [ -e "$CALLS/fails-$n" ]; then echo "fatal: unable to write: No space left on device" >&2; exit 128; fi
PATH="\${PATH#*:}" exec git "$@"
`;

export type Question = readonly [name: string, ask: () => Promise<unknown>];

/**
 * Lets each single call of git fail in turn, and gives the answers that were then others than before, and no errors. The
 * place has to be applied.
 */
export async function liesOfFailingGit(
  place: Place,
  questions: readonly Question[],
  /** Undefined for an answer that tells of the failure itself. */
  textOf: (answer: unknown) => string | undefined = JSON.stringify,
): Promise<unknown[]> {
  const truths = await Promise.all(questions.map(async ([, ask]) => textOf(await ask())));
  const program = join(place.binDir, "git");
  writeFileSync(program, SCRIPT, { mode: 0o755 });
  const lies: unknown[] = [];
  for (const [at, [name, ask]] of questions.entries()) {
    // Until it is answered with fewer calls.
    for (let nth = 1, isOver = false; !isOver; nth++) {
      // A folder for each try: what the last one began may still run.
      const calls = mkdtempSync(join(place.root, "calls-"));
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
