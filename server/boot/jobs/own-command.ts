import { join } from "node:path";
import { replaceFile } from "../../lib/atomic-write.js";
import { type CliInvocation, cliInvocation, cliShellCommand, shellQuote } from "../../lib/self-invocation.js";
import { ensureDir } from "../../store/json-file.js";
import { getOwnCommandDir } from "../../store/paths.js";

/** Lets agents call this very program as `plenara`, which is on the search path only where somebody put it there. */
export async function installOwnCommand(invocation: CliInvocation = cliInvocation()): Promise<void> {
  // Known by its name alone, the program would have the script call itself.
  if (invocation.args.length === 0 || process.platform === "win32") return;
  const variables = Object.entries(invocation.env).map(
    ([name, value]) => `export ${name}=${shellQuote(value)}\n`,
  );
  const command = cliShellCommand({ ...invocation, env: {} }, []);
  await ensureDir(getOwnCommandDir());
  const script = `#!/bin/sh\n${variables.join("")}exec ${command} "$@"\n`;
  await replaceFile(join(getOwnCommandDir(), "plenara"), script, { mode: 0o700 });
}
