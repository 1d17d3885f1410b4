import { textOf } from "../../../common/json.js";
/**
 * Returns the message for a refusal by the team cloud. If the answer contains no text, reports only the status. `label`
 * says whose answer it was.
 */
export function formatApiError(body: unknown, status: number, label: string): string {
  const { error, message, path, method } = textsOf(body);
  if (!error && !message) return label ? `${label} API error: ${status}` : `HTTP ${status}`;
  const text = error && message && !message.includes(error) ? `${error}: ${message}` : message || error;
  const request = path ? ` (${method ? `${method} ` : ""}${path})` : "";
  return `${label ? `${label}: ` : ""}${text}${request}`;
}

function textsOf(body: unknown): Record<"error" | "message" | "path" | "method", string> {
  const read = (key: string) =>
    textOf(typeof body === "object" && body !== null ? Reflect.get(body, key) : "");
  return { error: read("error"), message: read("message"), path: read("path"), method: read("method") };
}
