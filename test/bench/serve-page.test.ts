/*
 * Subscribes twice over one WebSocket to the procedures of a served page, and checks that each
 * subscription gets its own events in order and then completes.
 */
import { createTRPCUntypedClient, createWSClient, wsLink } from "@trpc/client";
import { expect, it, vi } from "vitest";
import { WebSocket } from "ws";
import { servePage } from "./index.js";

it("sends the events of a test to the page", async () => {
  const page = await servePage({
    events: async function* (name) {
      yield `hello ${name}`;
      yield "bye";
    },
  });
  // createWSClient picks up the global WebSocket when it is called, so the stub must come first.
  vi.stubGlobal("WebSocket", WebSocket);
  const socket = createWSClient({ url: `${page.url.replace("http", "ws")}/trpc` });
  const client = createTRPCUntypedClient({ links: [wsLink({ client: socket })] });
  const reportsOf = (name: string) =>
    new Promise<unknown[]>((resolve, reject) => {
      const events: unknown[] = [];
      const onData = (event: unknown) => events.push(event);
      client.subscription("events", name, { onData, onError: reject, onComplete: () => resolve(events) });
    });
  // Both subscriptions share one socket, where the id in each frame keeps their events apart.
  expect(await Promise.all([reportsOf("a"), reportsOf("b")])).toEqual([
    ["hello a", "bye"],
    ["hello b", "bye"],
  ]);
  await socket.close();
  vi.unstubAllGlobals();
});
