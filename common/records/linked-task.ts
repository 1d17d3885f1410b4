import { isObject, parseJson } from "../json.js";
import type { LinkedTask } from "./board.js";

const PROVIDERS: readonly unknown[] = ["github", "gitlab", "teamwork"];

/** Reads a linked task, which the team cloud stores as JSON text. Undefined if it is incomplete. */
export function parseLinkedTask(text: unknown): LinkedTask | undefined {
  if (typeof text !== "string") return undefined;
  const value = parseJson(text);
  return isLinkedTask(value) ? value : undefined;
}

function isLinkedTask(value: unknown): value is LinkedTask {
  if (!isObject(value)) return false;
  const { provider, id, url, title } = value;
  return (
    PROVIDERS.includes(provider) &&
    typeof id === "string" &&
    typeof url === "string" &&
    typeof title === "string"
  );
}
