import { parseJson } from "../../../../common/json.js";
import { resolveClaudeBinary } from "../../../agents/agent/agent-binary.js";
import { runClaude } from "../../../agents/agent/agent-run.js";
import { readClaudeAccessToken } from "../../../agents/usage/claude-credential.js";

export interface ClaudeSetupStatus {
  installed: boolean;
  loggedIn: boolean;
}

interface Lookups {
  findClaude(): Promise<string | null>;
  /** Asks the agent whether the user is signed in. Null if it doesn't say. */
  askSignedIn(): Promise<boolean | null>;
  readToken(): Promise<string | null>;
}

const STATUS_LIMIT_MS = 10_000;

export async function claudeSetupStatus(replacements: Partial<Lookups> = {}): Promise<ClaudeSetupStatus> {
  const { findClaude, askSignedIn, readToken }: Lookups = {
    findClaude: resolveClaudeBinary,
    askSignedIn: askClaude,
    readToken: readClaudeAccessToken,
    ...replacements,
  };
  if ((await findClaude()) === null) return { installed: false, loggedIn: false };
  const loggedIn = (await askSignedIn()) === true || (await readToken()) !== null;
  return { installed: true, loggedIn };
}

async function askClaude(): Promise<boolean | null> {
  // Read the answer even if the command fails, as it does for a user who isn't signed in.
  const { stdout } = await runClaude(["auth", "status", "--json"], { timeoutMs: STATUS_LIMIT_MS });
  const { loggedIn } = Object(parseJson(stdout));
  return typeof loggedIn === "boolean" ? loggedIn : null;
}
