import { afterEach, expect, it, vi } from "vitest";
import { sendOnClose } from "./send-on-close.js";

afterEach(() => vi.unstubAllGlobals());

it("lets requests outlive the page up to the browser's limit for all callers together, and sends the others too", async () => {
  const sent: RequestInit[] = [];
  let answer = () => {};
  const answered = new Promise<void>((resolve) => (answer = resolve));
  vi.stubGlobal("fetch", async (_address: string, request: RequestInit) => {
    sent.push(request);
    await answered;
  });
  const send = (notes: string) =>
    sendOnClose("board", "updateCard", { slug: "shop", cardId: "c1", updates: { notes } });
  // Each character has two bytes.
  for (const length of [20_000, 20_000, 5_000]) send("é".repeat(length));
  expect(sent.map(({ keepalive }) => keepalive)).toEqual([true, false, true]);
  expect(sent.map(({ body }) => typeof body)).toEqual(["string", "string", "string"]);

  // Requests that have ended no longer count, because the browser may show the page again.
  answer();
  await vi.waitFor(() => {
    send("é".repeat(20_000));
    expect(sent.at(-1)?.keepalive).toBe(true);
  });
});
