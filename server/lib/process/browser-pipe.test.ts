/*
 * Tests the pipe with two in-memory streams in place of a browser. The tests write the browser's
 * answers themselves and don't read the commands.
 */
import { PassThrough } from "node:stream";
import { expect, it } from "vitest";
import { type BrowserEvent, openBrowserPipe } from "./browser-pipe.js";

function openPair() {
  const commands = new PassThrough();
  const answers = new PassThrough();
  return { commands, answers, pipe: openBrowserPipe(commands, answers) };
}

it("returns the right answer to each call, however the data is split", async () => {
  const { answers, pipe } = openPair();
  const events: BrowserEvent[] = [];
  pipe.listen((event) => events.push(event));
  // Ids count up from 1, so "A" gets 1 and "B" gets 2. The text answers 2 first and has an event
  // in between, so answers must be matched by id, not by order.
  const calls = [pipe.send("A"), pipe.send("B", {}, "page")];
  const text =
    '{"id":2,"result":{"name":"Zoë"}}\0{"method":"E","params":{},"sessionId":"page"}\0{"id":1,"error":{"message":"No A"}}\0';
  // Writing single bytes even splits characters.
  for (const byte of Buffer.from(text)) answers.write(Buffer.from([byte]));
  await expect(calls[0]).rejects.toThrow("No A");
  expect(await calls[1]).toEqual({ name: "Zoë" });
  expect(events).toEqual([{ method: "E", params: {}, session: "page" }]);
});

it("fails all calls if the browser has ended", async () => {
  const { answers, pipe } = openPair();
  const call = pipe.send("A");
  // The stream closes without an answer, which must reject the waiting call and also the later
  // one.
  answers.destroy();
  await expect(call).rejects.toThrow("The browser has ended.");
  await expect(pipe.send("B")).rejects.toThrow("The browser has ended.");
});
