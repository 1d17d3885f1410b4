import type { HTTPLinkOptions } from "@trpc/client";
import type { AnyRouter } from "@trpc/server";
import { ANSWER_NAME, type AnswerChanges, KNOWN_ANSWER, withChanges } from "../../common/answer-changes.js";

type Fetch = NonNullable<HTTPLinkOptions<AnyRouter["_def"]["_config"]["$types"]>["fetch"]>;

interface Known {
  answer: Answer;
  /** The server's name for this answer. An answer without a name is compared by its text. */
  name: string;
  text: string;
  chars: number;
}

interface Answer {
  result?: { data: unknown };
}

const MAX_KNOWN = 24;
/** If all answers together are longer than this, the oldest are dropped. The newest one always stays. */
const MAX_KNOWN_CHARS = 32 * 1024 * 1024;

/**
 * Returns a `fetch` for answers of several megabytes that polls request again and again. The server sends only what has
 * changed since the last answer, and the page reads it in pieces, so that the user can keep typing. What hasn't changed
 * stays the same object, as does each unchanged member of a list, so components needn't compare them.
 */
export function fetchWithKnownAnswers(): Fetch {
  /** The answers by request, the last used one last. */
  const known = new Map<string, Known>();
  return async (address, init) => {
    const call = `${address} ${init?.body ?? ""}`;
    const last = known.get(call);
    const headers = new Headers(init?.headers);
    headers.set(KNOWN_ANSWER, last?.name ?? "");
    const response = await fetch(address, { ...init, headers });
    const json = async () => {
      const next = nextAnswer(response.headers, await readInPieces(response), last);
      known.delete(call);
      known.set(call, next);
      forgetOldest(known);
      return next.answer;
    };
    return { ok: response.ok, json };
  };
}

function nextAnswer(headers: Headers, text: string, last: Known | undefined): Known {
  const name = headers.get(ANSWER_NAME) ?? "";
  if (!name && last?.text === text) return last;
  if (!last || !headers.has(KNOWN_ANSWER)) {
    return { answer: JSON.parse(text), name, text: name ? "" : text, chars: text.length };
  }
  const changes: { result: { data: AnswerChanges } } = JSON.parse(text);
  const before = last.answer.result?.data;
  const data = withChanges(before, changes.result.data);
  return { ...last, name, answer: data === before ? last.answer : { result: { data } } };
}

function forgetOldest(known: Map<string, Known>): void {
  let chars = 0;
  for (const each of known.values()) chars += each.chars;
  for (const [call, each] of known) {
    if (known.size === 1 || (known.size <= MAX_KNOWN && chars <= MAX_KNOWN_CHARS)) return;
    known.delete(call);
    chars -= each.chars;
  }
}

/** Replaces `response.text()`, which delivers everything at once and blocks the page meanwhile. */
async function readInPieces({ body }: Response): Promise<string> {
  if (!body) return "";
  const reader = body.getReader();
  const decoder = new TextDecoder();
  let text = "";
  for (;;) {
    const { done, value } = await reader.read();
    if (done) return text + decoder.decode();
    text += decoder.decode(value, { stream: true });
  }
}
