/*
 * Turns HTTP upgrade requests into WebSocket connections that carry either terminals or procedure
 * calls. Neither of the two servers listens on a port: `upgrade` receives a raw connection, checks
 * it and then picks a server by the request's path. Both servers share their options and one ping
 * loop, and `close` stops the pings before it drops the clients.
 */
import type { IncomingMessage } from "node:http";
import type { Duplex } from "node:stream";
import { type WebSocket, WebSocketServer } from "ws";
import { STRANGER_SENTENCE } from "../lib/callers/callers.js";
import { errorMessage, logWarning } from "../lib/log.js";
import type { HttpSite } from "./exchange.js";
import { keepSocketsAlive } from "./keep-alive.js";
import { isSameOriginRequest } from "./origin-guard.js";
import { reviveOnTerminalInput } from "./revive-session.js";
import { handleTerminalSocket } from "./terminal-socket.js";

const TERMINAL_PATH = "/ws/terminal";
const OPTIONS = { maxPayload: 1024 * 1024, perMessageDeflate: false, noServer: true };

export interface Sockets {
  /** Upgrades a connection to a socket for terminals or, on every other path, for procedures. */
  upgrade(request: IncomingMessage, connection: Duplex, head: Buffer): Promise<void>;
  close(): void;
}

export function openSockets(site: HttpSite): Sockets {
  const terminals = new WebSocketServer(OPTIONS);
  const procedures = new WebSocketServer(OPTIONS);
  const stopPings = keepSocketsAlive([terminals, procedures]);
  const onInput = reviveOnTerminalInput(site.ctx);

  function followTerminals(client: WebSocket): void {
    handleTerminalSocket(client, site.ctx.terminalManager, { onInput });
  }

  return {
    async upgrade(request, connection, head) {
      // Without a listener, an error on the raw connection would be thrown and could end the
      // process, so this comes before the first wait.
      connection.on("error", () => connection.destroy());
      if (site.isClosing() || !isSameOriginRequest(request)) {
        connection.destroy();
        return;
      }
      if (!(await site.callers.mayCall(request))) {
        // Destroys the connection only once the refusal is written, because `end` closes just the
        // sending half.
        connection.once("finish", () => connection.destroy());
        connection.end(`HTTP/1.1 403 Forbidden\r\nConnection: close\r\n\r\n${STRANGER_SENTENCE}`);
        return;
      }
      // Compares only the start, because the URL still contains its query, as in
      // `/ws/terminal?x=1`.
      const isTerminal = request.url?.startsWith(TERMINAL_PATH);
      const server = isTerminal ? terminals : procedures;
      try {
        // Load the procedures before the socket opens, otherwise the client's first messages would be lost.
        const answer = isTerminal ? followTerminals : (await site.getProcedures()).answerSocket;
        server.handleUpgrade(request, connection, head, (client) => {
          // With `noServer`, the library leaves this event to the caller, so listeners on the
          // server would otherwise never learn of the client.
          server.emit("connection", client, request);
          answer(client, request);
        });
      } catch (error) {
        logWarning("ws", `connection refused: ${errorMessage(error)}`);
        connection.destroy();
      }
    },

    close() {
      stopPings();
      for (const server of [terminals, procedures]) {
        server.close();
        // Closing a server only refuses new clients, so the open ones must be ended one by one.
        for (const client of server.clients) client.terminate();
      }
    },
  };
}
