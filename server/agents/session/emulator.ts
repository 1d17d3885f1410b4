import { errorMessage } from "../../lib/log.js";
import { dockerHost, type EmulatorHost } from "./emulator/host.js";
import { ensureCardEmulator } from "./emulator/start.js";
import { SESSION_FILES } from "./session-files.js";
import { placeFiles } from "./workspace-files.js";

export { stopCardEmulator, sweepStaleEmulators } from "./emulator/stop.js";

const ENV_FILE = SESSION_FILES.emulator;
/** Nothing listens on this port, so AWS commands fail instead of reaching a real account. */
const CLOSED_ENDPOINT = "http://127.0.0.1:1";
/** The emulator accepts any credentials. */
const DUMMY_CREDENTIAL = "test";

/** With these variables, the AWS tools would bypass the emulator and use a real account. */
const MISLEADING_VARIABLES = new Set([
  "AWS_PROFILE",
  "AWS_DEFAULT_PROFILE",
  "AWS_SESSION_TOKEN",
  "AWS_SECURITY_TOKEN",
  "AWS_ROLE_ARN",
  "AWS_WEB_IDENTITY_TOKEN_FILE",
  "AWS_CONTAINER_CREDENTIALS_FULL_URI",
  "AWS_CONTAINER_CREDENTIALS_RELATIVE_URI",
  "AWS_IGNORE_CONFIGURED_ENDPOINT_URLS",
]);

type Environment = Record<string, string>;

interface EmulatorRequest {
  /** Whether the project's settings ask for an emulator. */
  enabled: boolean;
  cardId: string;
  workspacePath: string;
  spawnEnv: Environment;
  host?: EmulatorHost;
}

interface PreparedEmulator {
  env: Environment;
  promptLine: string | null;
}

/**
 * Prepares the AWS emulator for a card's session. Never throws: if the emulator can't start, the agent is told so, and
 * its AWS commands can't reach a real account. Only an agent that itself works through AWS keeps its access.
 */
export async function prepareAwsEmulator(request: EmulatorRequest): Promise<PreparedEmulator> {
  const { enabled, cardId, workspacePath, spawnEnv, host = dockerHost() } = request;
  if (!enabled) return { env: spawnEnv, promptLine: null };
  const emulator = await ensureCardEmulator(cardId, host);
  // With Bedrock, the agent itself works through AWS, so it needs the session's own variables.
  const usesBedrock = Boolean(spawnEnv.CLAUDE_CODE_USE_BEDROCK);

  if ("error" in emulator) {
    if (usesBedrock) return { env: spawnEnv, promptLine: unavailableLine(emulator.error, false) };
    const env = { ...withoutMisleading(spawnEnv), ...variablesFor(CLOSED_ENDPOINT) };
    return { env, promptLine: unavailableLine(emulator.error, true) };
  }
  if (!usesBedrock) {
    const env = { ...withoutMisleading(spawnEnv), ...emulatorEnv(emulator.port) };
    return { env, promptLine: emulatorLine(emulator.port, VARIABLES_SET) };
  }
  try {
    const lines = Object.entries(emulatorEnv(emulator.port)).map(([name, value]) => `${name}=${value}\n`);
    await placeFiles(workspacePath, [ENV_FILE], (place) => place(ENV_FILE, lines.join("")));
    return { env: spawnEnv, promptLine: emulatorLine(emulator.port, VARIABLES_IN_FILE) };
  } catch (error) {
    return { env: spawnEnv, promptLine: unavailableLine(errorMessage(error), false) };
  }
}

export function emulatorEnv(port: number): Environment {
  return variablesFor(`http://localhost:${port}`);
}

function variablesFor(endpoint: string): Environment {
  return {
    AWS_ENDPOINT_URL: endpoint,
    AWS_ACCESS_KEY_ID: DUMMY_CREDENTIAL,
    AWS_SECRET_ACCESS_KEY: DUMMY_CREDENTIAL,
    AWS_REGION: "us-east-1",
    AWS_DEFAULT_REGION: "us-east-1",
  };
}

function withoutMisleading(env: Environment): Environment {
  const kept = Object.entries(env).filter(
    ([name]) => !MISLEADING_VARIABLES.has(name) && !name.startsWith("AWS_ENDPOINT_URL_"),
  );
  return Object.fromEntries(kept);
}

function unavailableLine(reason: string, isPortClosed: boolean): string {
  const closed = isPortClosed ? " AWS_ENDPOINT_URL points at a closed port, so AWS commands fail." : "";
  return `Local AWS emulator: not available for this card (${reason}).${closed} Do not run AWS commands against a real account to replace it.`;
}

const VARIABLES_SET =
  "AWS_ENDPOINT_URL and test credentials are set, so the AWS CLI, `sam deploy`, `aws cloudformation deploy`, boto3 and the Terraform AWS provider use it.";
const VARIABLES_IN_FILE =
  "AWS_ENDPOINT_URL is NOT set in this session. Before every AWS command run: set -a; . ./.aws-emulator.env; set +a.";

function emulatorLine(port: number, howToUse: string): string {
  return `Local AWS emulator (Floci) for this card: http://localhost:${port}. ${howToUse} Do not set provider \`endpoints\` blocks or real credentials. Deploy with \`sam deploy\`, not \`sam local\`, which runs outside the emulator. API Gateway mutual TLS is not emulated. The emulator and everything in it are deleted when this card closes.`;
}
