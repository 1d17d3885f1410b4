import type { HTTPLinkOptions } from "@trpc/client";
import type { AnyRouter } from "@trpc/server";

type Fetch = NonNullable<HTTPLinkOptions<AnyRouter["_def"]["_config"]["$types"]>["fetch"]>;

const MAX_KNOWN = 8;
/** One that is longer stays alone. */
const MAX_KNOWN_CHARS = 32 * 1024 * 1024;

/**
 * For answers of some megabytes, which polls bring again and again: they come in pieces, so that the user's keys get
 * through, and one that is letter by letter the last one is that very object, so that nobody has to look for changes.
 */
export function fetchWithKnownAnswers(): Fetch {
  /** By call; the one that was used last stands last. */
  const known = new Map<string, { text: string; answer: unknown }>();
  return async (address, init) => {
    const call = `${address} ${init?.body ?? ""}`;
    const response = await fetch(address, init);
    const json = async () => {
      const text = await readInPieces(response);
      const last = known.get(call);
      const answer: unknown = last?.text === text ? last.answer : JSON.parse(text);
      known.delete(call);
      known.set(call, { text, answer });
      forgetOldest(known);
      return answer;
    };
    return { ok: response.ok, json };
  };
}

function forgetOldest(known: Map<string, { text: string }>): void {
  let chars = 0;
  for (const { text } of known.values()) chars += text.length;
  for (const [call, { text }] of known) {
    if (known.size === 1 || (known.size <= MAX_KNOWN && chars <= MAX_KNOWN_CHARS)) return;
    known.delete(call);
    chars -= text.length;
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
