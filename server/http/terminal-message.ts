import { isObject, parseJson } from "../../common/json.js";

/** What a viewer sends over the terminal socket, one JSON object for each message. */
export type TerminalRequest =
  | { type: "input"; taskId: string; data: string }
  | { type: "resize"; taskId: string; cols: number; rows: number }
  | { type: "redraw" | "data" | "subscribe-live"; taskId: string };

/** What the server sends to a viewer. */
export type TerminalFrame =
  | {
      type: "data";
      taskId: string;
      data: string;
      /** How many characters the terminal has produced up to the end of `data`. */
      offset: number;
    }
  /** The output shown so far is out of date. The viewer must ask for the terminal's buffer again. */
  | { type: "reset"; taskId: string };

const MAX_SIZE = 1_000;

/** Null if the text isn't a valid request. */
export function parseTerminalRequest(text: string): TerminalRequest | null {
  const message = parseJson(text);
  if (!isObject(message) || typeof message.taskId !== "string") return null;
  const { type, taskId, data, cols, rows } = message;
  switch (type) {
    case "input":
      return typeof data === "string" && data !== "" ? { type, taskId, data } : null;
    case "resize":
      return isSize(cols) && isSize(rows) ? { type, taskId, cols, rows } : null;
    case "redraw":
    case "data":
    case "subscribe-live":
      return { type, taskId };
    default:
      return null;
  }
}

function isSize(value: unknown): value is number {
  return typeof value === "number" && Number.isInteger(value) && value >= 1 && value <= MAX_SIZE;
}
