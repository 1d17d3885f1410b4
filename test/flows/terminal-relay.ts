import { once } from "node:events";
import { type AddressInfo, connect, createServer, type Socket } from "node:net";
import { onTestFinished } from "vitest";

const TERMINALS = "GET /ws/terminal";

/** Forwards all connections between the page and the server. Tests can interrupt those of terminals. */
export async function openRelay(port: number) {
  const connections = new Set<Socket>();
  const terminals = new Set<Socket>();
  let isCut = false;

  const relay = createServer((client) => {
    const server = connect(port, "127.0.0.1");
    for (const [one, other] of [
      [client, server],
      [server, client],
    ] as const) {
      connections.add(one);
      one.on("error", () => other.destroy());
      one.on("close", () => {
        connections.delete(one);
        terminals.delete(one);
        other.destroy();
      });
    }
    client.once("data", (first) => {
      if (first.toString("latin1").startsWith(TERMINALS)) {
        if (isCut) {
          client.destroy();
          return;
        }
        terminals.add(client);
      }
      server.write(first);
      client.pipe(server);
    });
    server.pipe(client);
  });
  relay.listen(0, "127.0.0.1");
  await once(relay, "listening");
  onTestFinished(() => {
    relay.close();
    for (const connection of connections) connection.destroy();
  });
  const { port: ownPort } = relay.address() as AddressInfo;

  return {
    url: `http://127.0.0.1:${ownPort}`,
    /** Returns how many terminals are connected. */
    count: () => terminals.size,
    /** Ends the connections of terminals, and refuses new ones until `restore` is called. */
    cut() {
      isCut = true;
      for (const terminal of terminals) terminal.destroy();
    },
    restore() {
      isCut = false;
    },
  };
}
