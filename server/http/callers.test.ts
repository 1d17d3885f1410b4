/*
 * Checks who may use the server, judged by the account that owns the other end of a connection.
 * The first half feeds made-up connection lists to `identifyCallers` and reads the verdict from a
 * small server's response. The second half opens real sockets, under another account where the
 * tests run as root, and needs Linux. It covers refusals on each kind of route, callers that hang
 * up before they are looked up, and a port that passes to another program during the lookup.
 */
import { once } from "node:events";
import { createServer } from "node:http";
import { type AddressInfo, connect, type Socket, type TcpNetConnectOpts } from "node:net";
import { text } from "node:stream/consumers";
import { beforeAll, describe, expect, it, onTestFinished, vi } from "vitest";
import { type OpenServer, openHttpServer } from "../../test/flows/http-server.fixture.js";
import { type Callers, identifyCallers, STRANGER_SENTENCE } from "../lib/callers/callers.js";
import { type FindEnds, findTogether, openList } from "../lib/callers/connection-list.js";
import { openPreviewServer } from "./preview-server.js";

const OWN = 1_000;
const OTHER = 1_001;
const ESTABLISHED = "01";
const CLOSE_WAIT = "08";

/**
 * Ports are listed as four upper-case hex digits, so 80 becomes "0050" and 8080 becomes "1F90".
 */
const hex = (port: number) => port.toString(16).toUpperCase().padStart(4, "0");

/** Lines for the caller's and the server's end of a connection, as Linux lists them in `/proc/net/tcp`. */
function linesFor(caller: number, server: number) {
  const line = (from: string, to: string, state: string, account: number, inode: number) =>
    `  12: ${from} ${to} ${state} 00000000:00000000 00:00000000 00000000 ${account}        0 ${inode} 1 0 20 4 0 10 -1\n`;
  const here = `0100007F:${hex(server)}`;
  const there = `0100007F:${hex(caller)}`;
  const mapped = "0000000000000000FFFF0000";
  return {
    // The case of a caller who has hung up passes inode 0. Its line then names root's account, but
    // no socket stands behind it, so the account must not count.
    ipv4: (account: number, inode = 77) => line(there, here, ESTABLISHED, account, inode),
    ipv6: (account: number) => line(mapped + there, mapped + here, ESTABLISHED, account, 77),
    neighbour: (account: number) => line(`0200007F:${hex(caller)}`, here, ESTABLISHED, account, 77),
    server: (state: string) => line(here, there, state, OWN, 78),
  };
}

type Lines = ReturnType<typeof linesFor>;
type Lists = { tcp?: string; tcp6?: string };

/** Opens a server whose response lists, for every request so far, whether its caller may call. */
async function openAsking(callers: Callers) {
  const server = createServer();
  callers.watch(server);
  const answers: string[] = [];
  server.on("request", async (request, response) => {
    // The answers pile up in the order in which the decisions fall, so a later response also shows
    // the verdict on a caller that is gone.
    answers.push(`${request.url} ${await callers.mayCall(request)}`);
    response.end(answers.join("\n"));
  });
  await once(server.listen(0, "127.0.0.1"), "listening");
  onTestFinished(() => void server.close());
  const { port } = server.address() as AddressInfo;
  return { server, port };
}

describe("who may call", () => {
  it.each<[string, boolean, (lines: Lines) => Lists]>([
    ["the server's own account", true, ({ ipv4 }) => ({ tcp: ipv4(OWN) })],
    ["root", true, ({ ipv4 }) => ({ tcp: ipv4(0) })],
    ["another account", false, ({ ipv4 }) => ({ tcp: ipv4(OTHER) })],
    ["who has hung up and is listed as root's", false, ({ ipv4 }) => ({ tcp: ipv4(0, 0) })],
    [
      "who took an own program's port on another address",
      false,
      ({ ipv4, neighbour }) => ({ tcp: ipv4(OTHER) + neighbour(OWN) }),
    ],
    ["an IPv6 socket of the own account", true, ({ ipv6 }) => ({ tcp6: ipv6(OWN) })],
    [
      "an IPv6 socket of another account",
      false,
      ({ ipv6, server }) => ({ tcp: server(ESTABLISHED), tcp6: ipv6(OTHER) }),
    ],
    ["who sits outside this system", true, ({ server }) => ({ tcp: server(ESTABLISHED) })],
    ["who is listed nowhere and has gone", false, ({ server }) => ({ tcp: server(CLOSE_WAIT) })],
    [
      "nobody while the list can't be read",
      false,
      () => {
        // Thrown when the list is read, not when it is opened. The caller must then be refused,
        // and the request must still get its response.
        throw new Error("EIO");
      },
    ],
  ])("%s: %s", async (_, expected, listsOf) => {
    // The generator uses `port` and `client`, which are declared further down. This works because
    // its body only runs once a request has arrived, when the client also has its local port.
    // Pieces of 50 characters split an IPv6 line six characters into its second address, so the
    // reader must join pieces before it parses them.
    const open = (name: "tcp" | "tcp6") =>
      findTogether(async function* () {
        yield "  sl  local_address rem_address   st\n";
        // Return the list in pieces, because the system may split it anywhere, too.
        yield* listsOf(linesFor(client.localPort ?? 0, port))[name]?.match(/.{1,50}|\n/g) ?? [];
      });
    const { port } = await openAsking(identifyCallers(OWN, { tcp: open("tcp"), tcp6: open("tcp6") }));
    const client = connect(port, "127.0.0.1");
    // With HTTP/1.0 the server closes the connection after its response, which lets `text` finish.
    client.write("GET / HTTP/1.0\r\n\r\n");
    expect(await text(client)).toMatch(new RegExp(`${expected}$`));
  });

  it("is everybody if the system has no list of connections", async () => {
    const { port } = await openAsking(identifyCallers(OWN, { tcp: null, tcp6: null }));
    expect(await (await fetch(`http://127.0.0.1:${port}/`)).text()).toBe("/ true");
  });
});

const isRoot = process.geteuid?.() === 0;
const NOBODY = 65_534;

/**
 * Connects as another account if the tests run as root. Otherwise `strangersAreRefused` makes the server expect another
 * account instead.
 */
async function connectAsStranger(port: number, options: Partial<TcpNetConnectOpts> = {}): Promise<Socket> {
  // This changes the account of the whole process, so it is undone as soon as the connection
  // stands, and also if connecting fails.
  if (isRoot) process.seteuid?.(NOBODY);
  const socket = connect({ port, host: "127.0.0.1", ...options });
  await once(socket, "connect").finally(() => isRoot && process.seteuid?.(0));
  return socket;
}

/**
 * As root, the server expects account 0 and the client connects as `NOBODY`. Otherwise the client
 * keeps the account of the tests and the server expects `NOBODY`. Either way the two differ.
 */
const strangersAreRefused = () => identifyCallers(isRoot ? 0 : NOBODY);

/**
 * The empty entry before the body produces the blank line that ends the headers, even if the body
 * is empty.
 */
function request(line: string, port: number, headers: string[], body = ""): string {
  return [`${line} HTTP/1.1`, `Host: 127.0.0.1:${port}`, ...headers, "", body].join("\r\n");
}

const UPGRADE = [
  "Connection: Upgrade",
  "Upgrade: websocket",
  "Sec-WebSocket-Version: 13",
  `Sec-WebSocket-Key: ${"A".repeat(22)}==`,
];

/**
 * The content length counts characters, which equals the bytes only as long as the title is plain
 * ASCII.
 */
function newCard(port: number, title: string): string {
  const task = JSON.stringify({ project: "site", title });
  return request("POST /api/create-task", port, [`Content-Length: ${task.length}`], task);
}

/** A request that opens a terminal's socket and types a key, all in one piece. */
function typedKey(port: number): Buffer {
  const message = Buffer.from(JSON.stringify({ type: "input", taskId: "card1", data: "x" }));
  // The second byte holds the mask flag plus the length, which works up to 125 bytes. This message
  // has 44, so the byte is 0xAC.
  const frame = [0x81, 0x80 + message.length, 0, 0, 0, 0, ...message];
  return Buffer.concat([Buffer.from(request("GET /ws/terminal", port, UPGRADE)), Buffer.from(frame)]);
}

/**
 * Returns the cards and keystrokes that earlier requests caused. First waits for a request of its own, so that the
 * server has handled the earlier ones.
 */
async function effectsOn({ ctx, url }: OpenServer) {
  const body = JSON.stringify({ project: "site", title: "Own" });
  expect((await fetch(`${url}/api/create-task`, { method: "POST", body })).status).toBe(200);
  const cards = await (await ctx.getBoardManager("site")).getCards();
  return {
    cards: cards.filter(({ title }) => title !== "Own"),
    keys: vi.mocked(ctx.terminalManager.write).mock.calls,
  };
}

describe.runIf(process.platform === "linux")("another account of this machine", () => {
  it.each([
    ["a page", "127.0.0.1", "/", ["Connection: close"]],
    ["a procedure", "127.0.0.1", "/trpc/trust.list", ["Connection: close"]],
    ["a terminal", "127.0.0.1", "/ws/terminal", UPGRADE],
    ["a socket for procedures", "127.0.0.1", "/trpc", UPGRADE],
    ["a terminal for an IPv6 socket", "::ffff:127.0.0.1", "/ws/terminal", UPGRADE],
  ])("gets only the reason for the refusal: %s", async (_, host, path, headers) => {
    const { port } = await openHttpServer({ callers: strangersAreRefused() });
    const socket = await connectAsStranger(port, { host });
    socket.write(request(`GET ${path}`, port, headers));
    // Resolves only when the server ends the connection, so a socket that was upgraded by mistake
    // would make the test time out.
    const answer = await text(socket);
    expect(answer).toMatch(/^HTTP\/1.1 403 /);
    expect(answer).toContain(STRANGER_SENTENCE);
  });

  it("sees no preview", async () => {
    const { port, close } = await openPreviewServer(strangersAreRefused());
    onTestFinished(close);
    const socket = await connectAsStranger(port);
    socket.write(request("GET /dna-preview/abc123/", port, ["Connection: close"]));
    expect(await text(socket)).toContain(STRANGER_SENTENCE);
  });
});

describe.runIf(process.platform === "linux")("a caller from another account that hangs up at once", () => {
  beforeAll(async () => {
    // The servers opened later find this project as "site", the name that the requests use.
    await (await openHttpServer()).ctx.registry.add("", "Site");
  });

  it.each([
    ["politely", (socket: Socket) => socket.destroy()],
    ["without a word", (socket: Socket) => socket.resetAndDestroy()],
  ])("can't change anything if it hangs up %s", async (_, hangUp) => {
    const server = await openHttpServer();
    vi.spyOn(server.ctx.terminalManager, "write");
    // Whether the lookup or the hang-up comes first varies from run to run, so one attempt would
    // prove little.
    for (let attempt = 1; attempt <= 20; attempt += 1) {
      for (const payload of [newCard(server.port, "Planted"), typedKey(server.port)]) {
        const socket = await connectAsStranger(server.port);
        socket.write(payload);
        hangUp(socket);
      }
    }
    expect(await effectsOn(server)).toEqual({ cards: [], keys: [] });
  });

  it("isn't mistaken for the program that gets the same port next", async () => {
    let begin = () => {};
    const started = new Promise<void>((resolve) => {
      begin = resolve;
    });
    const list = openList("tcp");
    // Holds each lookup until `begin` is called, so that the port can change hands between the
    // request and the lookup.
    const tcp: FindEnds = async (...keys) => {
      await started;
      return list?.(...keys) ?? new Map();
    };
    const { server, port } = await openAsking(identifyCallers(process.geteuid?.(), { tcp, tcp6: null }));
    // No other program uses this address, so none can take the port in the meantime.
    const localAddress = "127.0.0.77";
    const stranger = await connectAsStranger(port, { localAddress });
    const { localPort } = stranger;
    stranger.write(request("GET /first", port, []));
    // The first request must have reached the server before the stranger hangs up, or there would
    // be no pending decision to get wrong.
    await once(server, "request");
    // A reset skips the waiting time that TCP keeps after a normal close, so the same port can be
    // bound again at once.
    stranger.resetAndDestroy();
    await once(stranger, "close");
    // Both ends now equal those of the first connection, so the list alone can't tell the two
    // apart.
    const own = connect({ port, host: "127.0.0.1", localAddress, localPort });
    own.write(request("GET /second", port, ["Connection: close"]));
    await once(own, "connect");
    // Only now does the lookup for the first request run, and it finds the new program's
    // connection. The first caller must still be refused, which the second response shows.
    begin();
    expect(await text(own)).toMatch(/\/first false\n\/second true$/);
  });
});
