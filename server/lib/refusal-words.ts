import { isObject, parseJson } from "../../common/json.js";

const SHOWN_CHARACTERS = 300;
/** The fields in which services put their message, the most useful one first. */
const NAMES = ["message", "detail", "error_description", "error", "errors", "title"];

/** Returns the service's own reason for a refusal. Empty if it sent none, or only a web page, as gateways do. */
export function refusalWords(body: string): string {
  const json = parseJson(body);
  const isPage = json === undefined && /^\s*</.test(body);
  const words = json === undefined ? body : sentenceIn(json);
  return isPage ? "" : words.replace(/\s+/g, " ").trim().slice(0, SHOWN_CHARACTERS);
}

function sentenceIn(value: unknown): string {
  if (typeof value === "string") return value;
  if (Array.isArray(value)) return sentenceIn(value[0]);
  if (!isObject(value)) return "";
  const fields = new Map(Object.entries(value).map(([name, field]) => [name.toLowerCase(), field]));
  for (const name of NAMES) {
    const sentence = sentenceIn(fields.get(name));
    if (sentence) return sentence;
  }
  return "";
}

/** Adds advice for the user to the message of a refusal. */
export function withAdvice(refusal: string, service: string, status: number): string {
  const way = adviceFor(service, status);
  return way ? `${refusal.trim().replace(/\.$/, "")}. ${way}` : refusal.trim();
}

function adviceFor(service: string, status: number): string | null {
  if (status === 401 || status === 403) {
    return `${service} did not accept your key for this. Check it in Settings → Connections → Integrations.`;
  }
  if (status === 429) return `${service} takes no more requests for now. Try again in a minute.`;
  return status >= 500 ? `${service} has trouble of its own. Try again in a few minutes.` : null;
}
