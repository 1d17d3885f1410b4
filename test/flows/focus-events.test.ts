/*
 * Follows one agent turn through the live events of a Focus session, while the server is killed or
 * stopped in the middle and started again. There is no browser here: two clients built from the
 * page's own links act as two windows, and each collects its events in an array that lasts for the
 * whole test. The checks therefore see the events from before and after the restart together, and
 * the turn's start must not be reported twice.
 */
import { appendFileSync, mkdirSync, rmdirSync } from "node:fs";
import { join } from "node:path";
import { createTRPCClient } from "@trpc/client";
import { expect, it, onTestFinished, vi } from "vitest";
import { WebSocket } from "ws";
import type { FocusLiveEvent } from "../../common/focus/live-events.js";
import { type PageRouter, rpcLinks } from "../../web-ui/kit/rpc-links.js";
import { agentEvent, openSandbox, releaseAgent, startServer } from "../bench/index.js";

/** Ignores errors, because browsers only report that a failed socket has closed. */
class BrowserSocket extends WebSocket {
  constructor(url: string) {
    super(url);
    // Node throws an `error` event that has no listener, so a failed attempt to reconnect while
    // the server is down would break the test.
    this.on("error", () => {});
  }
}

const PATIENCE = { timeout: 30_000 };

it.each([
  ["crashed", "kill"],
  ["was stopped", "stop"],
] as const)("informs all windows about an agent's turns, even after the server %s", async (_, end) => {
  vi.stubGlobal("WebSocket", BrowserSocket);
  onTestFinished(() => void vi.unstubAllGlobals());
  const sandbox = openSandbox();
  const folder = join(sandbox.home, "notes");
  mkdirSync(folder);
  const first = await startServer(sandbox);
  const openWindow = () => createTRPCClient<PageRouter>({ links: rpcLinks(first.url) });
  const page = openWindow();
  const { id: sessionId } = await page.focus.create.mutate();
  await page.focus.updateSetup.mutate({ sessionId, patch: { workingProjectDir: folder } });

  const windows = [page, openWindow()].map((window) => {
    const received: FocusLiveEvent[] = [];
    const onData = (event: FocusLiveEvent) => received.push(event);
    const events = window.focus.events.subscribe({ sessionId }, { onData });
    onTestFinished(() => events.unsubscribe());
    return received;
  });
  /** Checks all events of one kind that each window has received. */
  const expectBoth = (kind: FocusLiveEvent["kind"], expected: unknown[]) =>
    vi.waitFor(() => {
      for (const received of windows)
        expect(received.filter((event) => event.kind === kind)).toMatchObject(expected);
    }, PATIENCE);
  // Both windows are subscribed from here on. With an earlier spawn they could miss the first
  // events.
  await expectBoth("hello", [{ turn: "none", locked: false }]);
  // Resolves with the error. If the server accepted the subscription, this would stay pending
  // until the test times out.
  const refusalOf = (id: string) =>
    new Promise((onError) => page.focus.events.subscribe({ sessionId: id }, { onError }));
  const code = "NOT_FOUND";
  expect(await refusalOf("gone")).toMatchObject({ message: "Session not found", data: { code } });
  const removed = join(sandbox.home, "removed");
  mkdirSync(removed);
  const { id: other } = await page.focus.create.mutate();
  await page.focus.updateSetup.mutate({ sessionId: other, patch: { workingProjectDir: removed } });
  rmdirSync(removed);
  expect(await refusalOf(other)).toMatchObject({ message: "Working directory not found", data: { code } });
  await page.focus.discard.mutate({ sessionId: other });

  await page.focus.spawn.mutate({ sessionId, mode: "fresh" });
  await agentEvent(sandbox.agentDir, "ready");
  // The turn stays open until the test releases "go", so it is still running when the server ends.
  await page.focus.sendCommand.mutate({ sessionId, text: "until: go" });
  await expectBoth("turn", [{ state: "working", turnId: 1 }]);
  // The server answers once it has recorded the folder's state before the turn.
  const turns = () => page.focus.turns.list.query({ sessionId });
  expect(await turns()).toMatchObject([{ start: true, endedAt: null }]);
  // Written any earlier, the file could belong to the state before the turn and be missing from
  // its changes.
  appendFileSync(join(folder, "a.txt"), "a");
  await expectBoth("turnFile", [{ path: "a.txt" }]);

  await first[end]();
  // The windows keep their old address, so the new server must take the same port.
  await startServer(sandbox, { port: first.port });
  await expectBoth("hello", [{ turn: "none" }, { locked: true }]);
  expect(await page.focus.get.query({ sessionId })).toMatchObject({ running: true });
  releaseAgent(sandbox.agentDir, "go");
  await expectBoth("turn", [{ turnId: 1 }, { state: "idle" }]);
  const files = [{ status: "A", path: "a.txt" }];
  await vi.waitFor(
    async () => expect(await turns()).toMatchObject([{ prompt: "until: go", files }, { end: true }]),
    PATIENCE,
  );
  await page.focus.discard.mutate({ sessionId });
  expect(await page.focus.list.query()).toEqual([]);
});
