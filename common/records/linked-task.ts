import { isObject, parseJson } from "../json.js";
import type { LinkedTask } from "./board.js";

const PROVIDERS: Record<LinkedTask["provider"], true> = { github: true, gitlab: true, teamwork: true };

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
    typeof provider === "string" &&
    Object.hasOwn(PROVIDERS, provider) &&
    typeof id === "string" &&
    typeof url === "string" &&
    typeof title === "string"
  );
}
