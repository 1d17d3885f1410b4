/*
 * Pings the clients of the given servers at each interval and terminates those that sent no pong
 * since the last one. Connections and pongs put a socket into the `alive` set, and the timer takes
 * it out again.
 */
import type { WebSocket, WebSocketServer } from "ws";
import { errorCode } from "../lib/file-error.js";
import { errorMessage, logWarning } from "../lib/log.js";

const PING_INTERVAL_MS = 30_000;

/** Closes connections whose client has disappeared without closing them. Returns a function that stops the checks. */
export function keepSocketsAlive(
  servers: readonly WebSocketServer[],
  intervalMs = PING_INTERVAL_MS,
): () => void {
  const alive = new WeakSet<WebSocket>();
  for (const server of servers) {
    server.on("error", (error) => logWarning("ws", `server error: ${error.message}`));
    server.on("connection", (socket) => {
      alive.add(socket);
      socket.on("pong", () => alive.add(socket));
      socket.on("error", (error) => {
        logWarning("ws", `socket error (${errorCode(error) ?? "?"}): ${errorMessage(error)}`);
        socket.terminate();
      });
    });
  }
  const interval = setInterval(() => {
    for (const socket of servers.flatMap((server) => [...server.clients])) {
      // `delete` both reads and clears the mark. A client that connects at 5 s and then goes
      // silent is pinged at 30 s and terminated at 60 s.
      if (alive.delete(socket)) socket.ping();
      else socket.terminate();
    }
  }, intervalMs);
  return () => clearInterval(interval);
}
