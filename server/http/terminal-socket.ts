import type { WebSocket } from "ws";
import type { TerminalManager } from "../agents/terminal/terminal-manager.js";
import { TerminalFeed } from "./terminal-feed.js";
import { parseTerminalRequest, type TerminalFrame, type TerminalRequest } from "./terminal-message.js";
import { isTerminalReply } from "./terminal-reply.js";
import { takeSize } from "./terminal-sizes.js";

/** A viewer with more unread output than this gets nothing new until it has caught up. */
const MAX_UNSENT_BYTES = 4 * 1024 * 1024;

export interface TerminalSocketHooks {
  /** Called when the user types into a terminal. */
  onInput?(taskId: string): void;
}

/** Lets a client follow, resize and type into any number of terminals over one connection. */
export function handleTerminalSocket(
  socket: WebSocket,
  terminalManager: TerminalManager,
  { onInput }: TerminalSocketHooks = {},
): void {
  const endings = new Map<string, () => void>();
  /** Terminals whose output this viewer has missed. */
  const missed = new Set<string>();
  const me = {};

  function send(frame: TerminalFrame): void {
    if (socket.readyState === socket.OPEN) socket.send(JSON.stringify(frame), resumeWhenDrained);
  }

  /**
   * Lets a viewer that fell behind start over from the current screen, once it has caught up. Terminals never wait for
   * their viewers.
   */
  function resumeWhenDrained(): void {
    if (missed.size === 0 || socket.bufferedAmount > 0) return;
    const behind = [...missed];
    missed.clear();
    for (const taskId of behind) send({ type: "reset", taskId });
  }

  function follow(taskId: string, from: "onData" | "onDataLive"): void {
    const feed = new TerminalFeed((data, offset) => {
      if (socket.bufferedAmount > MAX_UNSENT_BYTES) missed.add(taskId);
      else send({ type: "data", taskId, data, offset });
    });
    // Mark the terminal as followed before the next call, because that call already sends its earlier output.
    endings.set(taskId, () => {});
    const stop = terminalManager[from](
      taskId,
      (data, offset) => {
        if (!missed.has(taskId)) feed.push(data, offset);
      },
      () => {
        feed.flush();
        if (!missed.has(taskId)) send({ type: "reset", taskId });
      },
    );
    endings.set(taskId, () => {
      stop();
      feed.discard();
    });
  }

  function answer(request: TerminalRequest): void {
    const { taskId } = request;
    switch (request.type) {
      case "input":
        if (isTerminalReply(request.data)) terminalManager.write(taskId, request.data);
        else {
          terminalManager.type(taskId, request.data);
          onInput?.(taskId);
        }
        return;
      case "resize": {
        const { cols, rows } = request;
        terminalManager.resize(taskId, cols, rows);
        const isOthersChanged = takeSize(terminalManager, taskId, { cols, rows, by: me });
        if (isOthersChanged && endings.has(taskId)) send({ type: "reset", taskId });
        return;
      }
      case "redraw":
        terminalManager.redraw(taskId);
        return;
      case "data":
        if (!endings.has(taskId) && terminalManager.has(taskId)) follow(taskId, "onData");
        return;
      case "subscribe-live":
        if (!endings.has(taskId)) follow(taskId, "onDataLive");
    }
  }

  socket.on("message", (data) => {
    const request = parseTerminalRequest(data.toString());
    if (request) answer(request);
  });
  socket.on("close", () => {
    for (const end of endings.values()) end();
    endings.clear();
  });
}
