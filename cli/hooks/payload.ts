import type { Readable } from "node:stream";
import { isObject, type JsonObject, parseJson } from "../../common/json.js";
import { truncateText } from "../../common/truncate-text.js";

/** What the agent writes to the standard input of a hook. */
export type HookPayload = JsonObject;

const IDLE_MS = 100;
const MAX_BYTES = 256 * 1024;
const MAX_INPUT_CHARACTERS = 200;

/**
 * Reads the payload. Null if it isn't an object. The agent is waiting, so an input that is never closed counts as
 * complete once it is silent. Call this when everything is loaded, because loading would look like silence.
 */
export async function readHookPayload(
  stream: Readable & { isTTY?: boolean },
  { idleMs = IDLE_MS, maxBytes = MAX_BYTES } = {},
): Promise<HookPayload | null> {
  if (stream.isTTY) return null;
  const bytes = await readUntilSilent(stream, idleMs, maxBytes);
  const payload = parseJson(bytes?.toString("utf8") ?? "");
  return isObject(payload) ? payload : null;
}

/** Null if the input is too long or fails. */
function readUntilSilent(stream: Readable, idleMs: number, maxBytes: number): Promise<Buffer | null> {
  return new Promise((resolve) => {
    const chunks: Buffer[] = [];
    let length = 0;
    let timer: NodeJS.Timeout;

    const finish = (bytes: Buffer | null) => {
      clearTimeout(timer);
      stream.off("data", take).off("end", complete).off("close", complete).off("error", fail);
      stream.on("error", () => undefined);
      stream.pause();
      resolve(bytes);
    };
    const complete = () => finish(Buffer.concat(chunks));
    const fail = () => finish(null);
    const take = (chunk: Buffer | string) => {
      const bytes = Buffer.from(chunk);
      chunks.push(bytes);
      length += bytes.length;
      if (length > maxBytes) fail();
      else listen();
    };
    const listen = () => {
      clearTimeout(timer);
      timer = setTimeout(() => {
        const before = chunks.length;
        // On a busy machine, the time may have passed before the input was first read, so check once more whether there
        // is any.
        setImmediate(() => setImmediate(() => chunks.length === before && complete()));
      }, idleMs);
    };

    stream.on("data", take).on("end", complete).on("close", complete).on("error", fail);
    listen();
  });
}

/** Returns the shell command of a Bash call. Undefined for other tools. */
export function bashCommandOf({ tool_name, tool_input }: HookPayload): string | undefined {
  const command = tool_name === "Bash" && isObject(tool_input) ? tool_input.command : undefined;
  return typeof command === "string" ? command : undefined;
}

/** Returns one short line that says what a tool works on: the command, the file or the address. */
export function toolInputText(payload: HookPayload): string | undefined {
  const input = payload.tool_input;
  const text =
    bashCommandOf(payload) ??
    (isObject(input) ? Object.values(input).find((value) => typeof value === "string") : undefined);
  return typeof text === "string" ? truncateText(text, MAX_INPUT_CHARACTERS) : undefined;
}

/** Returns the folder that the hook's agent works in. */
export function hookFolder(): string {
  return process.env.CLAUDE_PROJECT_DIR || process.cwd();
}
