import type { ProcessResult } from "../../lib/process/process-result.js";
import { runProcess } from "../../lib/process/run-process.js";

/** Stores secret texts by name, outside the data directory. */
export interface SecretItems {
  available(): boolean;
  read(name: string): Promise<string | null>;
  write(name: string, value: string): Promise<void>;
  remove(name: string): Promise<void>;
}

/** Runs the keychain tool with these arguments and this standard input. */
export type KeychainRunner = (
  args: readonly string[],
  input?: string,
) => Promise<Pick<ProcessResult, "code" | "stdout" | "timedOut">>;

interface KeychainOptions {
  env?: NodeJS.ProcessEnv;
  platform?: NodeJS.Platform;
  run?: KeychainRunner;
}

export const KEYCHAIN_OFF_MESSAGE = "The Keychain is off for this process (PLENARA_KEYCHAIN=off).";

const SERVICE = "plenara";
const TOOL = "/usr/bin/security";
const TIME_LIMIT_MS = 5_000;
const NOT_FOUND = 44;

export function keychainOff(env: NodeJS.ProcessEnv = process.env): boolean {
  return env.PLENARA_KEYCHAIN === "off";
}

/** Returns access to this program's items in the login Keychain of macOS. */
export function keychainTokenStore({
  env = process.env,
  platform = process.platform,
  run = runKeychainTool,
}: KeychainOptions = {}): SecretItems {
  async function ask(verb: string, name: string, args: string[], input?: string): Promise<string | null> {
    if (keychainOff(env)) throw new Error(KEYCHAIN_OFF_MESSAGE);
    // Only accept simple names. `write` passes them to the tool without quotes, and some come from other services.
    if (!/^[\w.:-]+$/.test(name)) throw new Error(`Invalid Keychain item: ${JSON.stringify(name)}`);
    const { code, stdout, timedOut } = await run(args, input);
    if (code === 0) return stdout;
    if (code === NOT_FOUND && verb !== "store") return null;
    const status = timedOut ? "timeout" : code === -1 ? "unknown" : code;
    throw new Error(`The Keychain failed to ${verb} ${name} (exit status ${status}).`);
  }

  return {
    available: () => platform === "darwin" && !keychainOff(env),

    async read(name) {
      const text = await ask("read", name, ["find-generic-password", "-s", SERVICE, "-a", name, "-w"]);
      return text?.replace(/\r?\n$/, "") || null;
    },

    async write(name, value) {
      if (/[\r\n\0]/.test(value)) throw new Error(`Refusing to store a ${name} containing a line break.`);
      // Pass the secret on standard input, because every user of this machine can read the arguments of a process.
      const quoted = `"${value.replace(/[\\"]/g, "\\$&")}"`;
      const line = `add-generic-password -s ${SERVICE} -a ${name} -w ${quoted} -U\n`;
      await ask("store", name, ["-i"], line);
    },

    async remove(name) {
      await ask("remove", name, ["delete-generic-password", "-s", SERVICE, "-a", name]);
    },
  };
}

function runKeychainTool(args: readonly string[], input?: string): Promise<ProcessResult> {
  return runProcess(TOOL, args, { input, timeoutMs: TIME_LIMIT_MS });
}
