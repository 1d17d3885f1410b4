import type { LocalLlmEndpoint } from "../../../common/records/focus-session.js";

/** The three texts are stored together, so they are kept as the lines of a single text. */
type Lines = [baseUrl: string, model: string, apiKey: string];

export function linesOf(text: string): Lines {
  const [baseUrl = "", model = "", apiKey = ""] = text.split("\n");
  return [baseUrl, model, apiKey];
}

/** Returns the endpoint that the user has typed. Null while the address or the model is missing. */
export function endpointOf(text: string): LocalLlmEndpoint | null {
  const [baseUrl, model, apiKey] = linesOf(text);
  if (!baseUrl.trim() || !model.trim()) return null;
  return { baseUrl: baseUrl.trim(), model: model.trim(), ...(apiKey && { apiKey }) };
}
