/*
 * Tests the terminal socket from end to end: WebSocket clients talk to a running HTTP server,
 * whose terminals run shell scripts. `openViewer` collects the frames that a client receives and
 * `start` runs a script in a terminal, so that tests can compare text, offsets and resets. All
 * tests share one server, so they use separate terminal ids, and the terminals are killed after
 * each test. The table at the end checks directly which input counts as sent by the emulator
 * itself.
 */
import { once } from "node:events";
import { afterEach, beforeAll, describe, expect, it } from "vitest";
import { WebSocket } from "ws";
import { type OpenServer, openHttpServer } from "../../test/flows/http-server.fixture.js";
import type { TerminalFrame } from "./terminal-message.js";
import { isTerminalReply } from "./terminal-reply.js";

let server: OpenServer;
beforeAll(async () => {
  server = await openHttpServer();
});

afterEach(() => server.ctx.terminalManager.killAll());

/**
 * Connects a client and sends the requests. Resolves only when the server has handled them, so a
 * test can check their effect, or that there was none, right away.
 */
async function openViewer(...requests: object[]) {
  const socket = new WebSocket(`ws://127.0.0.1:${server.port}/ws/terminal?x=1`);
  const frames: TerminalFrame[] = [];
  // Listens before the socket opens, so that no early frame is missed.
  socket.on("message", (data) => frames.push(JSON.parse(String(data))));
  await once(socket, "open");
  const send = (request: unknown) => socket.send(JSON.stringify(request));
  for (const request of requests) send(request);
  // The server reads messages in order, so it has read the requests once it answers the ping.
  const settled = async () => {
    socket.ping();
    await once(socket, "pong");
  };
  await settled();
  // Joins all data that ever arrived for a terminal. A reset adds nothing and doesn't clear what
  // came before it.
  const textOf = (taskId: string) =>
    frames.map((frame) => (frame.type === "data" && frame.taskId === taskId ? frame.data : "")).join("");
  return { socket, frames, send, settled, textOf };
}

function start(id: string, script: string): Promise<void> {
  return server.ctx.terminalManager.spawn(id, "/bin/sh", ["-c", script]);
}

describe("the terminal socket", () => {
  it("sends a terminal's whole output or only what is new, with an offset in each frame", async () => {
    const id = "__shell__1";
    // A live subscription is accepted before the terminal exists, unlike a "data" request. Its
    // first frame is then a reset, not output.
    const live = await openViewer({ type: "subscribe-live", taskId: id });
    await start(id, 'stty -echo; echo ready; while read -r line; do echo "<$line>"; done');
    await expect.poll(() => live.textOf(id)).toContain("ready");
    expect(live.frames[0]).toEqual({ type: "reset", taskId: id });

    // The unknown terminal gets no frame at all, not even an empty one. The terminal turns a line
    // feed into two characters, so "ready" ends at offset 7.
    const late = await openViewer({ type: "data", taskId: id }, { type: "data", taskId: "unknown" });
    expect(late.frames).toEqual([{ type: "data", taskId: id, data: "ready\r\n", offset: 7 }]);
    live.send({ type: "input", taskId: id, data: "é\n" });
    await expect.poll(() => late.textOf(id)).toBe("ready\r\n<é>\r\n");
    // Offsets count characters, not bytes: the reply `<é>` and its line end are 5 characters, and
    // 7 + 5 = 12. In UTF-8, it would be 13, because é takes two bytes.
    expect(late.frames.at(-1)).toMatchObject({ offset: 12 });
    expect(late.textOf(id)).toBe(live.textOf(id));
    const { offset } = await server.ctx.terminalManager.getBufferSince(id, 0);
    expect(offset).toBe(12);
  });

  // Each text is either no JSON object or fails a check of its fields, such as sizes that must be
  // whole numbers from 1 to 1,000. The server must ignore it and keep the connection open.
  it.each([
    "null",
    "[]",
    "7",
    "{",
    '{"type":"input","taskId":"__shell__2","data":{"a":1}}',
    '{"type":"resize","taskId":"__shell__2","cols":-1,"rows":24}',
    '{"type":"resize","taskId":"__shell__2","cols":1e9,"rows":1e9}',
    '{"type":"resize","taskId":"__shell__2","cols":80.5,"rows":24}',
    '{"type":"input","taskId":5,"data":"x"}',
  ])("survives %s", async (text) => {
    const viewer = await openViewer();
    viewer.socket.send(text);
    await viewer.settled();
    expect(viewer.socket.readyState).toBe(WebSocket.OPEN);
  });

  it("uses the size of the window that was used last, and lets that window redraw", async () => {
    const id = "__shell__3";
    // Prints the size, rows first, whenever the terminal is resized. The sleeps are short because
    // a shell runs a trap only after the current command has ended.
    await start(id, "trap 'stty size' WINCH; echo ready; while :; do sleep 0.05; done");
    const big = await openViewer({ type: "data", taskId: id });
    const small = await openViewer({ type: "data", taskId: id });
    const resets = (viewer: typeof big) => viewer.frames.filter((frame) => frame.type === "reset").length;
    await expect.poll(() => big.textOf(id)).toContain("ready");
    big.send({ type: "resize", taskId: id, cols: 120, rows: 40 });
    await expect.poll(() => big.textOf(id)).toContain("40 120");
    small.send({ type: "resize", taskId: id, cols: 60, rows: 20 });
    await expect.poll(() => big.textOf(id)).toContain("20 60");
    // Asking for the same size again must not cause another reset. The big window gets none,
    // because no size was known before its own, while the small one gets one for replacing the big
    // one's size.
    small.send({ type: "resize", taskId: id, cols: 60, rows: 20 });
    await small.settled();
    expect([resets(big), resets(small)]).toEqual([0, 1]);
  });

  // Retry this test, because on a busy machine, output may arrive too slowly to count as a flood.
  it("joins a flood of output and passes on an echo at once", { retry: 2 }, async () => {
    const id = "__shell__4";
    const viewer = await openViewer({ type: "subscribe-live", taskId: id });
    const lines = 200_000;
    await start(id, `stty -echo; seq 1 ${lines}; echo done; cat`);
    await expect.poll(() => viewer.textOf(id).endsWith("done\r\n"), { timeout: 30_000 }).toBe(true);
    // The numbers and line ends make 1,488,901 characters, so fewer than 364 frames may arrive.
    const text = viewer.textOf(id);
    expect(text).toBe(`${Array.from({ length: lines }, (_, index) => `${index + 1}\r\n`).join("")}done\r\n`);
    // The terminal returns at most 4 KB at a time, so there would be more frames if none were joined.
    expect(viewer.frames.length).toBeLessThan(text.length / 4096);
  });

  it("drops output for a viewer that doesn't read, and lets it start over later", {
    timeout: 60_000,
  }, async () => {
    const id = "__shell__5";
    const slow = await openViewer({ type: "subscribe-live", taskId: id });
    const quick = await openViewer({ type: "subscribe-live", taskId: id });
    // Returns the end of the last frame's data or, for a reset, its type. This avoids joining
    // millions of characters at each poll.
    const endOf = ({ frames }: typeof slow) => {
      const last = frames.at(-1);
      return last?.type === "data" ? last.data.slice(-10) : last?.type;
    };
    // The client stops reading, so the server's unsent data grows past its limit and further
    // output is dropped for this viewer only. The quick viewer still gets to the end.
    slow.socket.pause();
    await start(id, "head -c 40000000 /dev/zero | tr '\\0' x; echo done; cat");
    await expect.poll(() => endOf(quick), { timeout: 45_000 }).toContain("done");
    slow.socket.resume();
    // The reset comes only after the backlog has drained. From then on, new output such as "again"
    // must arrive as usual.
    await expect.poll(() => endOf(slow)).toBe("reset");
    expect(slow.textOf(id).length).toBeLessThan(20_000_000);
    server.ctx.terminalManager.write(id, "again\n");
    await expect.poll(() => endOf(slow)).toContain("again");
  });
});

describe("typing into a card's terminal", () => {
  // Each row has the session's state, the card's column, and then the column and state expected
  // after typing. Typing changes the first two rows, but leaves a paused card in the backlog and a
  // failed session as they are.
  it.each([
    ["review", "review", "in-progress", "running"],
    ["paused", "in-progress", "in-progress", "running"],
    ["paused", "backlog", "backlog", "paused"],
    ["failed", "review", "review", "failed"],
  ] as const)(
    "handles a session in state %s whose card is in column %s",
    async (state, columnId, column, after) => {
      const slug = "site";
      // The rows share the server, so only the first one adds the project.
      if (!(await server.ctx.registry.get(slug))) await server.ctx.registry.add("", "Site");
      const board = await server.ctx.getBoardManager(slug);
      const card = await board.createCard({
        title: "x",
        prompt: "x",
        columnId,
        isolation: "direct",
        baseRef: "main",
      });
      const sessions = await server.ctx.getSessionManager(slug);
      await sessions.create(card.id, "/tmp");
      await sessions.setState(card.id, state);
      // The terminal's id is the card's id, which is how typed input leads to the card and its
      // session.
      await start(card.id, "cat");

      const found = async () => [
        (await board.getCard(card.id))?.columnId,
        (await sessions.get(card.id))?.state,
      ];
      // This is a report that the window got the focus. It reaches the terminal, but must not
      // count as typing, so column and state stay the same.
      const viewer = await openViewer({ type: "input", taskId: card.id, data: "\x1b[I" });
      expect(await found()).toEqual([columnId, state]);
      viewer.send({ type: "input", taskId: card.id, data: "go on\r" });
      await expect.poll(found).toEqual([column, after]);
    },
  );
});

// A report followed by other text counts as typing where its pattern is bound to the end, as for
// focus and colours. The marker that begins a paste is a reply only when alone, since pasted text
// comes from the user. Arrow keys and control characters are typing too.
it.each([
  ["", true],
  ["\x1b[I", true],
  ["\x1b[I was here", false],
  ["\x1b[<35;10;5M", true],
  ["\x1b[M !!", true],
  ["\x1b[12;40R", true],
  ["\x1b[?1;2c", true],
  ["\x1b]11;rgb:0b0b/0c0c/0f0f\x07", true],
  ["\x1b]11;rgb:0b0b/0c0c/0f0f\x1b\\", true],
  ["\x1b]11;rgb:0b0b/0c0c/0f0f\x07yes", false],
  ["\x1b[?2026;2$y", true],
  ["\x1b[200~", true],
  ["\x1b[200~pasted\x1b[201~", false],
  ["\x1b[A", false],
  ["\x03", false],
  ["y", false],
])("recognises whether the emulator sent %j by itself: %s", (data, isReply) => {
  expect(isTerminalReply(data)).toBe(isReply);
});
