import { join } from "node:path";
import { replaceFile } from "../../lib/atomic-write.js";
import { type CliInvocation, cliInvocation, cliShellCommand, shellQuote } from "../../lib/self-invocation.js";
import { ensureDir } from "../../store/json-file.js";
import { getOwnCommandDir } from "../../store/paths.js";

/** Lets agents call this program as `plenara`, even if the user hasn't put it on the search path. */
export async function installOwnCommand(invocation: CliInvocation = cliInvocation()): Promise<void> {
  // If we only know the program's name and not its path, the script would call itself. Windows can't run such a script.
  if (invocation.args.length === 0 || process.platform === "win32") return;
  const variables = Object.entries(invocation.env).map(
    ([name, value]) => `export ${name}=${shellQuote(value)}\n`,
  );
  const command = cliShellCommand({ ...invocation, env: {} }, []);
  await ensureDir(getOwnCommandDir());
  const script = `#!/bin/sh\n${variables.join("")}exec ${command} "$@"\n`;
  await replaceFile(join(getOwnCommandDir(), "plenara"), script, { mode: 0o700 });
}
