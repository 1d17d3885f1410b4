import { isObject, parseJson } from "../../common/json.js";

/** What a service says of its refusal: its sentence out of JSON, and nothing of a web page. */
export function refusalWords(text: string, maxCharacters: number): string {
  const body = parseJson(text);
  const { message, MESSAGE, error } = isObject(body) ? body : {};
  const below = isObject(error) ? error.message : error;
  const sentence = [message, MESSAGE, below].find((each) => typeof each === "string" && each);
  if (typeof sentence === "string") return sentence.slice(0, maxCharacters);
  return /^\s*[<{]/.test(text) ? "" : text.trim().slice(0, maxCharacters);
}

/** Puts what the user can do about it behind a refusal. */
export function withWayOn(refusal: string, service: string, status: number): string {
  const way = wayOn(service, status);
  return way ? `${refusal.trim().replace(/\.$/, "")}. ${way}` : refusal.trim();
}

function wayOn(service: string, status: number): string | null {
  if (status === 401 || status === 403) {
    return `${service} did not accept your key for this. Check it in Settings → Connections → Integrations.`;
  }
  if (status === 429) return `${service} takes no more requests for now. Try again in a minute.`;
  return status >= 500 ? `${service} has trouble of its own. Try again in a few minutes.` : null;
}
