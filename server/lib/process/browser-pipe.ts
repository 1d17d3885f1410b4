/*
 * Sends commands to a browser as JSON messages that each end in a zero byte, and matches the
 * answers to the calls by id. Incoming bytes are collected until a zero byte completes a message,
 * which then settles a waiting call or goes to the listeners as an event. The state belongs to one
 * pipe, so ids need to be unique only within it. Once the answers close or a stream fails, waiting
 * and later calls reject.
 */
import type { Readable, Writable } from "node:stream";
import { isObject, parseJson } from "../../../common/json.js";

export type BrowserAnswer = Record<string, unknown>;

export interface BrowserEvent {
  method: string;
  params: BrowserAnswer;
  /** The page that sent the event. Empty for the browser itself. */
  session: string;
}

/** Controls a browser that was started with `--remote-debugging-pipe`. No other process can reach it this way. */
export interface BrowserPipe {
  send(method: string, params?: BrowserAnswer, session?: string): Promise<BrowserAnswer>;
  listen(listener: (event: BrowserEvent) => void): void;
}

const END = 0;

/** Connects to a browser through the streams of its file descriptors 3 (`commands`) and 4 (`answers`). */
export function openBrowserPipe(commands: Writable, answers: Readable): BrowserPipe {
  // The calls that have no answer yet, by id. No timer runs here, so a call waits until its answer
  // comes or the pipe ends.
  const waiting = new Map<number, { resolve(answer: BrowserAnswer): void; reject(error: Error): void }>();
  const listeners: ((event: BrowserEvent) => void)[] = [];
  let lastId = 0;
  // The bytes of an unfinished message. They stay undecoded because a chunk can end in the middle
  // of a UTF-8 character.
  let parts: Buffer[] = [];
  let isOver = false;

  function take(text: string): void {
    const message = parseJson(text);
    if (!isObject(message)) return;
    const { id, method, params, sessionId, error, result } = message;
    if (typeof id === "number") {
      const call = waiting.get(id);
      waiting.delete(id);
      if (isObject(error)) call?.reject(new Error(String(error.message)));
      else call?.resolve(isObject(result) ? result : {});
    } else if (typeof method === "string") {
      const event = {
        method,
        params: isObject(params) ? params : {},
        session: typeof sessionId === "string" ? sessionId : "",
      };
      for (const listener of listeners) listener(event);
    }
  }

  // Can run twice, for an error and then the close. The second run finds no waiting calls.
  function end(): void {
    isOver = true;
    for (const { reject } of waiting.values()) reject(new Error("The browser has ended."));
    waiting.clear();
  }

  answers.on("data", (chunk: Buffer) => {
    let start = 0;
    // If `x` is left over and the chunk is `a\0b\0c`, this takes `xa`, then `b`, and keeps `c` for
    // the next chunk.
    for (let at = chunk.indexOf(END); at >= 0; at = chunk.indexOf(END, start)) {
      const text = Buffer.concat([...parts, chunk.subarray(start, at)]).toString("utf8");
      parts = [];
      start = at + 1;
      take(text);
    }
    if (start < chunk.length) parts.push(chunk.subarray(start));
  });
  answers.on("close", end);
  answers.on("error", end);
  commands.on("error", end);

  return {
    listen: (listener) => void listeners.push(listener),
    send(method, params = {}, session) {
      if (isOver) return Promise.reject(new Error("The browser has ended."));
      lastId += 1;
      const id = lastId;
      // The promise runs its function at once, so the call is registered before its command is
      // written.
      const answer = new Promise<BrowserAnswer>((resolve, reject) => waiting.set(id, { resolve, reject }));
      // JSON leaves out undefined values, so an empty session, as in the browser's own events,
      // addresses the browser itself.
      const sessionId = session || undefined;
      commands.write(`${JSON.stringify({ id, method, params, sessionId })}\0`);
      return answer;
    },
  };
}
