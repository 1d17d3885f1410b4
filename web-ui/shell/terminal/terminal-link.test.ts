/*
 * Drives a TerminalLink through a fake WebSocket, a stubbed fetch and fake timers, so connections,
 * answers and waiting happen only when a test says so. Frames that the link sends collect in the
 * socket, while its callbacks fill `sizesWanted` and `cuts`. A test starts the link, accepts the
 * newest socket, then lets time pass so that the stubbed answer arrives.
 */
import { afterEach, beforeEach, expect, it, vi } from "vitest";
import { TerminalLink } from "./terminal-link.js";

/** The server's side of a view's connections. */
class FakeSocket extends EventTarget {
  static readonly OPEN = 1;
  static readonly opened: FakeSocket[] = [];
  readyState = 0;
  readonly sent: { type: string; data?: string }[] = [];

  constructor() {
    super();
    FakeSocket.opened.push(this);
  }

  send(text: string): void {
    this.sent.push(JSON.parse(text));
  }

  close(): void {
    this.readyState = 3;
    this.dispatchEvent(new Event("close"));
  }

  accept(): void {
    this.readyState = FakeSocket.OPEN;
    this.dispatchEvent(new Event("open"));
  }

  /**
   * The frame is spread last, so a test could replace the task id, which otherwise matches the
   * link's.
   */
  receive(frame: object): void {
    this.dispatchEvent(new MessageEvent("message", { data: JSON.stringify({ taskId: "card1", ...frame }) }));
  }

  get typed(): string[] {
    return this.sent.flatMap(({ type, data }) => (type === "input" && data ? [data] : []));
  }
}

let run = "run1";
let sizesWanted = 0;
let cuts: boolean[] = [];
let link: TerminalLink;

beforeEach(() => {
  run = "run1";
  sizesWanted = 0;
  cuts = [];
  FakeSocket.opened.length = 0;
  // Must come before the link is created, because its constructor already starts the polling
  // interval.
  vi.useFakeTimers();
  vi.stubGlobal("location", { protocol: "http:", host: "localhost" });
  vi.stubGlobal("WebSocket", FakeSocket);
  // Reads `run` at the time of the request, so a test that changes it makes the next answer look
  // like a new terminal.
  vi.stubGlobal("fetch", async () =>
    Response.json({ result: { data: { data: "screen", offset: 6, alive: true, run } } }),
  );
  link = new TerminalLink("card1", {
    replace: () => undefined,
    append: () => undefined,
    showHistory: () => undefined,
    stateChanged: () => undefined,
    idleKeyTyped: () => undefined,
    interrupted: (isInterrupted) => void cuts.push(isInterrupted),
    sizeWanted: () => {
      sizesWanted += 1;
    },
  });
});

afterEach(() => {
  link.dispose();
  vi.useRealTimers();
  vi.unstubAllGlobals();
});

const soon = () => vi.advanceTimersByTimeAsync(10);
const socket = () => FakeSocket.opened.at(-1) ?? new FakeSocket();

it("reports its size to a new terminal, but not whenever another window changes it", async () => {
  link.start();
  socket().accept();
  await soon();
  expect(sizesWanted).toBe(1);
  socket().receive({ type: "reset" });
  await soon();
  expect(sizesWanted).toBe(1);
  // A reset alone makes the link ask for the buffer again. Only the different run in the answer
  // leads to a second request for the size.
  run = "run2";
  socket().receive({ type: "reset" });
  await soon();
  expect(sizesWanted).toBe(2);
});

it("keeps what is typed without a connection in order, and connects at once to send it", async () => {
  link.start();
  socket().accept();
  await soon();
  link.type("he");
  expect(socket().typed).toEqual(["he"]);
  socket().close();
  for (const key of "llo") link.type(key);
  expect(FakeSocket.opened).toHaveLength(2);
  socket().accept();
  // These 10 ms are shorter than the link's doubt of 1,000 ms, so it is the answer with `alive`
  // that releases the kept keys.
  await soon();
  expect(socket().typed).toEqual(["l", "l", "o"]);

  // After a while, the user no longer expects this to arrive.
  socket().close();
  link.type("late");
  await vi.advanceTimersByTimeAsync(3_000);
  socket().accept();
  await soon();
  expect(socket().typed).toEqual([]);
});

it("reports that there has been no connection for a while, until there is one", async () => {
  link.start();
  socket().accept();
  // Polls renew the time of the last connection, so these 10 seconds don't count. After closing, 3
  // seconds stay below the limit of 5, and 7 exceed it.
  await vi.advanceTimersByTimeAsync(10_000);
  socket().close();
  await vi.advanceTimersByTimeAsync(3_000);
  expect(cuts).toEqual([]);
  await vi.advanceTimersByTimeAsync(4_000);
  expect(cuts).toEqual([true]);
  socket().accept();
  expect(cuts).toEqual([true, false]);
});
