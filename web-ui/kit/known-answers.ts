import type { HTTPLinkOptions } from "@trpc/client";
import type { AnyRouter } from "@trpc/server";
import { ANSWER_NAME, type AnswerChanges, KNOWN_ANSWER, withChanges } from "../../common/answer-changes.js";

type Fetch = NonNullable<HTTPLinkOptions<AnyRouter["_def"]["_config"]["$types"]>["fetch"]>;

interface Known {
  answer: Answer;
  /** As the server calls it. One without a name is known by its text. */
  name: string;
  text: string;
  chars: number;
}

interface Answer {
  result?: { data: unknown };
}

const MAX_KNOWN = 24;
/** One that is longer stays alone. */
const MAX_KNOWN_CHARS = 32 * 1024 * 1024;

/**
 * For answers of some megabytes, which polls bring again and again: they come in pieces, so that the user's keys get
 * through, and the server sends only what has changed since the last one. One that is still the same is that very
 * object, and so is each member of a list, so that nobody has to look for changes.
 */
export function fetchWithKnownAnswers(): Fetch {
  /** By call; the one that was used last stands last. */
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

/** `response.text()` hands over everything at once, for which the browser stands still. */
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
