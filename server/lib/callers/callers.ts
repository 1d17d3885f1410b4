import type { IncomingMessage, Server } from "node:http";
import type { Socket } from "node:net";
import { once } from "../once.js";
import { endKey, type FindEnds, openList } from "./connection-list.js";

/** Knows which account each connection to the server's listeners comes from. */
export interface Callers {
  /** Checks the account of each connection as soon as it arrives. */
  watch(server: Server): void;
  /** Whether the server may answer a request. It refuses requests from other accounts of this machine, except root. */
  mayCall(request: IncomingMessage): Promise<boolean>;
}

export interface ConnectionLists {
  tcp: FindEnds | null;
  tcp6: FindEnds | null;
}

export const STRANGER_SENTENCE =
  "This Plenara belongs to another account of this machine, and answers only that account and root. " +
  "For one of your own, run `plenara config set port` with a free port, and then `plenara`.";

const ROOT = 0;

const openSystemLists = once(() => ({ tcp: openList("tcp"), tcp6: openList("tcp6") }));

/**
 * Finds out which account sends each request, because every account of a machine can reach the server's port, and a
 * caller gets a shell as the server's user. Commands and tunnels send no secret, so this asks the system. If the system
 * has no list of connections, everybody may call.
 */
export function identifyCallers(
  account = process.geteuid?.(),
  { tcp, tcp6 }: ConnectionLists = openSystemLists(),
): Callers {
  if (!tcp) return { watch: () => undefined, mayCall: async () => true };
  const answers = new WeakMap<Socket, Promise<boolean>>();

  async function isOwn(findEnds: FindEnds, socket: Socket): Promise<boolean> {
    const { localAddress, localPort, remoteAddress, remotePort } = socket;
    // A connection that is already closed has no address any more, so its caller can't be checked.
    if (!localAddress || !localPort || !remoteAddress || !remotePort) return false;
    const here = { host: localAddress, port: localPort };
    const there = { host: remoteAddress, port: remotePort };
    const [theirs, theirs6] = [endKey("tcp", there, here), endKey("tcp6", there, here)];
    const ours = endKey("tcp", here, there);
    for (let reading = 1; ; reading += 1) {
      const ends = await (reading === 1 ? findEnds(theirs) : findEnds(theirs, ours));
      const caller = ends.get(theirs) ?? (await tcp6?.(theirs6))?.get(theirs6);
      if (caller) {
        // Once the connection is closed, its port may belong to another connection, and so may the listed account.
        return !socket.destroyed && caller.hasOwner && [account, ROOT].includes(caller.account);
      }
      // If the connection exists but the caller isn't listed, the caller is outside this system and may call. An
      // example is a browser in Windows that calls a server in WSL.
      if (reading === 2) return ends.get(ours)?.isEstablished ?? false;
    }
  }

  return {
    watch(server) {
      server.on("connection", (socket: Socket) => {
        answers.set(
          socket,
          isOwn(tcp, socket).catch(() => false),
        );
      });
    },
    mayCall: async ({ socket }) => (await answers.get(socket)) ?? false,
  };
}
