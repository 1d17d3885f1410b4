/*
 * Talks to a model server over HTTP, either to get the answer to a whole chat or to check that the
 * server responds. Both requests take their headers from `headersOf` and go through `requestFrom`,
 * which builds the URL and rewords connection failures. A failed chat throws, while a failed probe
 * returns its error as a result.
 */
import { isObject, parseJson } from "../../../common/json.js";
import type { LocalChatMessage, LocalLlmEndpoint } from "../../../common/records/focus-session.js";

const CHAT_MS = 120_000;
const PROBE_MS = 10_000;

/** Sends the messages to a chat completions endpoint and returns the model's answer. */
export async function localChatCompletion(
  endpoint: LocalLlmEndpoint,
  messages: readonly LocalChatMessage[],
  { timeoutMs = CHAT_MS, signal }: { timeoutMs?: number; signal?: AbortSignal } = {},
): Promise<string> {
  // The limit covers the whole exchange, because the signal can still end the request while the
  // body is being read.
  const limit = AbortSignal.timeout(timeoutMs);
  // Stored messages can carry more fields, such as the `error` of an unanswered question, which
  // must not reach the endpoint.
  const sent = messages.map(({ role, content }) => ({ role, content }));
  const response = await requestFrom(endpoint, "chat/completions", {
    method: "POST",
    headers: { ...headersOf(endpoint), "content-type": "application/json" },
    body: JSON.stringify({ model: endpoint.model, messages: sent, stream: false }),
    signal: signal ? AbortSignal.any([signal, limit]) : limit,
  });
  if (!response.ok) {
    await response.body?.cancel();
    throw new Error(`LLM endpoint returned ${response.status}`);
  }
  const text = parseAnswer(parseJson(await response.text()));
  if (text === null) throw new Error("LLM response had no message content");
  return text;
}

/**
 * Returns null for a reply of any other shape, for example `{ choices: [] }`, where `first` is
 * undefined. An empty string still counts as an answer.
 */
function parseAnswer(reply: unknown): string | null {
  const choices = isObject(reply) ? reply.choices : null;
  const [first] = Array.isArray(choices) ? choices : [];
  const message = isObject(first) ? first.message : null;
  const content = isObject(message) ? message.content : null;
  return typeof content === "string" ? content : null;
}

export async function probeLocalLlm(
  endpoint: LocalLlmEndpoint,
  timeoutMs = PROBE_MS,
): Promise<{ ok: true } | { ok: false; error: string }> {
  try {
    // Built inside the `try`, so that a key that `headersOf` rejects is also returned as an error.
    const options = { headers: headersOf(endpoint), signal: AbortSignal.timeout(timeoutMs) };
    const response = await requestFrom(endpoint, "models", options);
    await response.body?.cancel();
    return response.ok ? { ok: true } : { ok: false, error: `Endpoint returned ${response.status}` };
  } catch (error) {
    return { ok: false, error: (error instanceof Error && error.message) || "Connection failed" };
  }
}

async function requestFrom(
  { baseUrl }: LocalLlmEndpoint,
  path: string,
  options: RequestInit,
): Promise<Response> {
  // A base that ends in `/v1/` becomes `/v1`, so that exactly one slash precedes the path.
  const url = baseUrl.replace(/\/+$/, "");
  try {
    return await fetch(`${url}/${path}`, options);
  } catch (error) {
    // If there is no connection, the error only says "fetch failed".
    if (!(error instanceof TypeError)) throw error;
    throw new Error(`${url} could not be reached. Check the address, and whether the model is running.`);
  }
}

function headersOf({ apiKey = "" }: LocalLlmEndpoint): Record<string, string> {
  const key = apiKey.trim();
  // Otherwise `fetch` would throw an error that contains the key.
  if (!/^[\x20-\x7e]*$/.test(key)) throw new Error("The API key holds characters that can't be sent");
  return key ? { authorization: `Bearer ${key}` } : {};
}
