import type { TerminalFrame, TerminalRequest } from "../../../server/http/terminal-message.js";

const FIRST_PAUSE_MS = 1_000;
const LONGEST_PAUSE_MS = 30_000;
/** The maximum of a random delay, without which all windows would reconnect at the same moment. */
const SPREAD_MS = 1_000;

export function reconnectPauseMs(attempt: number, random: () => number = Math.random): number {
  return Math.min(FIRST_PAUSE_MS * 2 ** attempt, LONGEST_PAUSE_MS) + random() * SPREAD_MS;
}

export interface ConnectionEvents {
  opened(): void;
  closed(): void;
  received(frame: TerminalFrame): void;
  debug(message: string, ...details: unknown[]): void;
}

/** The WebSocket of one terminal view. Reconnects by itself until it is disposed. */
export class TerminalConnection {
  private socket: WebSocket | null = null;
  private timer: ReturnType<typeof setTimeout> | undefined;
  /** The number of attempts since the last working connection. */
  private attempt = 0;
  private isDisposed = false;

  constructor(
    private readonly taskId: string,
    private readonly events: ConnectionEvents,
  ) {}

  get isOpen(): boolean {
    return this.socket?.readyState === WebSocket.OPEN;
  }

  /** The state of the socket, for the debug log. */
  get state(): number | "no-ws" {
    return this.socket?.readyState ?? "no-ws";
  }

  /** Connects at once, unless there is a connection or an attempt already. */
  connect(): void {
    clearTimeout(this.timer);
    if (this.socket || this.isDisposed) return;
    const { protocol, host } = location;
    const socket = new WebSocket(`${protocol === "https:" ? "wss:" : "ws:"}//${host}/ws/terminal`);
    this.socket = socket;
    const isCurrent = () => this.socket === socket;
    socket.addEventListener("open", () => {
      if (!isCurrent()) return;
      this.events.debug("open");
      this.attempt = 0;
      this.send({ type: "subscribe-live", taskId: this.taskId });
      this.events.opened();
    });
    socket.addEventListener("message", ({ data }) => {
      const frame = isCurrent() ? parseFrame(data) : null;
      if (frame?.taskId === this.taskId) this.events.received(frame);
    });
    socket.addEventListener("error", () => this.events.debug("error"));
    socket.addEventListener("close", () => {
      this.events.debug("close", { isCurrent: isCurrent() });
      if (!isCurrent()) return;
      this.socket = null;
      this.events.closed();
      this.timer = setTimeout(() => this.connect(), reconnectPauseMs(this.attempt));
      this.attempt += 1;
    });
  }

  send(request: TerminalRequest): void {
    if (this.isOpen) this.socket?.send(JSON.stringify(request));
  }

  dispose(): void {
    this.isDisposed = true;
    clearTimeout(this.timer);
    const { socket } = this;
    this.socket = null;
    // Wait until the socket is open, because closing it earlier shows an error in the browser's console.
    if (socket?.readyState === WebSocket.CONNECTING) socket.addEventListener("open", () => socket.close());
    else socket?.close();
  }
}

/** Null if the text isn't valid JSON. */
function parseFrame(text: unknown): TerminalFrame | null {
  try {
    const frame: TerminalFrame | null = JSON.parse(String(text));
    return frame;
  } catch {
    return null;
  }
}
