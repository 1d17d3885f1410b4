/*
 * Checks which error a caller sees when a different HTTP server holds the port, for a JSON answer
 * and for an HTML one.
 */
import { createServer } from "node:http";
import type { AddressInfo } from "node:net";
import { expect, it, onTestFinished } from "vitest";
import { serverRpcClient } from "./server-client.js";

it.each([
  ["{}", "project.list failed: HTTP 404"],
  ["<p>Hello</p>", "Server returned HTTP 404 with a non-JSON body"],
])("reports what another program on the port answered: %s", async (answer, message) => {
  const other = createServer((_, response) => response.writeHead(404).end(answer));
  onTestFinished(() => void other.close());
  // Port 0 lets the system pick a free port, so `address()` has the number only after listening
  // has begun.
  await new Promise<void>((listens) => other.listen(0, "127.0.0.1", listens));
  const { port } = other.address() as AddressInfo;
  await expect(serverRpcClient(port).query("project.list", undefined)).rejects.toThrow(message);
});
