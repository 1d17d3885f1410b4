import { readFile } from "node:fs/promises";
import { dirname } from "node:path";
import { replaceFile } from "../../lib/atomic-write.js";
import { isMissing } from "../../lib/file-error.js";
import type { ProcessResult } from "../../lib/process/process-result.js";
import { windowsPowerShell } from "../../lib/process/windows-powershell.js";
import { ensureDir } from "../json-file.js";

type Run = (command: string, args: readonly string[], input?: string) => Promise<ProcessResult>;

const LOST = 44;
/**
 * The PowerShell script that encrypts or decrypts a key. It gets the key on standard input, because every user of this
 * machine can read the arguments of a process.
 */
const SCRIPT = (verb: "Protect" | "Unprotect") =>
  [
    "$ErrorActionPreference = 'Stop'",
    "Add-Type -AssemblyName System.Security",
    "$bytes = [Convert]::FromBase64String([Console]::In.ReadToEnd().Trim())",
    `try { $done = [Security.Cryptography.ProtectedData]::${verb}($bytes, $null, 'CurrentUser') }`,
    `catch [Security.Cryptography.CryptographicException] { [Console]::Error.Write($_.Exception.Message); exit ${LOST} }`,
    "[Console]::Out.Write([Convert]::ToBase64String($done))",
  ].join("; ");

/** Keeps a key in a file that only the user's own Windows account can read. */
export function windowsKeys(path: string, run: Run, env: NodeJS.ProcessEnv) {
  const ask = (verb: "Protect" | "Unprotect", input: string) =>
    run(windowsPowerShell(env), ["-NoProfile", "-NonInteractive", "-Command", SCRIPT(verb)], input);
  return {
    async read(): Promise<ProcessResult | null> {
      const kept = await readFile(path, "utf8").catch((error: unknown) => {
        if (isMissing(error)) return null;
        throw error;
      });
      if (kept === null) return null;
      const answer = await ask("Unprotect", kept);
      // If the account's password was reset, nobody can ever read the key again, so a new one may replace it.
      return answer.code === LOST ? null : answer;
    },
    async write(key: string): Promise<ProcessResult> {
      const answer = await ask("Protect", key);
      if (answer.code === 0) {
        await ensureDir(dirname(path));
        await replaceFile(path, answer.stdout);
      }
      return answer;
    },
  };
}
