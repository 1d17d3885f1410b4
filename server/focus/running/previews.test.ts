/*
 * Checks the way from a listening process to a preview that the user sees. The first test runs
 * real web servers, one in a session's shell and one started by its agent, and expects both in the
 * list until the session is killed. The other tests take the steps singly: reading a title over
 * HTTP, parsing the listings of ss and lsof, and choosing the addresses.
 */
import { writeFileSync } from "node:fs";
import { createServer } from "node:http";
import { join } from "node:path";
import { expect, it, onTestFinished } from "vitest";
import { freePort } from "../../../test/bench/index.js";
import { openFocus } from "../manager/manager.fixture.js";
import { addressesOf, parseLsof, parseSs } from "./listeners.js";
import { probePageTitle } from "./page-title.js";

it("lists the pages that a session's shells and agent serve, each once", async () => {
  const { folder, manager, terminal, id, begin } = await openFocus();
  const script = join(folder, "serve.mjs");
  // The upper-case tag, its attribute and the line break in the title are deliberate: the title
  // must still come out on one line, as "My shop".
  writeFileSync(
    script,
    `import { createServer } from "node:http";
    const [port, title] = process.argv.slice(2);
    const page = (_, response) =>
      response.writeHead(200, { "content-type": "text/html" }).end("<TITLE lang=en> My\\n " + title + "</TITLE>");
    createServer(page).listen(Number(port), "127.0.0.1");`,
  );
  expect(await manager.previews(id)).toEqual([]);
  // Previews are sorted by port, so the shell gets the lower one and the expected order is fixed.
  const ports = [await freePort(), await freePort()].sort((a, b) => a - b);
  const { shellId, started } = await manager.spawnShell(id, 2);
  expect([started, (await manager.spawnShell(id, 2)).started, manager.liveShells(id)]).toEqual([
    true,
    false,
    [2],
  ]);
  // Waits until no startup program holds the shell's terminal before a command is typed.
  await expect.poll(() => manager.busyShells(id)).toEqual([]);
  terminal.write(shellId, `node serve.mjs ${ports[0]} shop\r`);
  await begin();
  await manager.injectText(id, `run: node serve.mjs ${ports[1]} site`);
  // A listener that gave no answer isn't asked again for 15 seconds, so the timeout has to be
  // longer than that.
  await expect
    .poll(() => manager.previews(id), { timeout: 30_000, interval: 100 })
    .toEqual([
      { port: ports[0], url: `http://localhost:${ports[0]}/`, title: "My shop" },
      { port: ports[1], url: `http://localhost:${ports[1]}/`, title: "My site" },
    ]);
  expect(await manager.busyShells(id)).toEqual([2]);
  await manager.kill(id);
  expect([manager.liveShells(id), await manager.previews(id)]).toEqual([[], []]);
});

// A blank title becomes null, JSON isn't searched for a title, and 70,000 spaces push the title
// beyond the 65,536 characters that are read. Each still counts as a page.
it.each([
  ["text/html; charset=utf-8", "<title>A</title>", { title: "A" }],
  ["text/html", `<title> \n</title>`, { title: null }],
  ["application/json", `{"a":"<title>A</title>"}`, { title: null }],
  ["text/html", `${" ".repeat(70_000)}<title>A</title>`, { title: null }],
])("reads the title of a page of type %s", async (type, body, page) => {
  const server = createServer((_, response) => response.writeHead(200, { "content-type": type }).end(body));
  const port = await freePort();
  await new Promise<void>((resolve) => server.listen(port, "127.0.0.1", resolve));
  onTestFinished(() => void server.close());
  expect(await probePageTitle(`http://127.0.0.1:${port}/`)).toEqual(page);
});

it("parses which process listens on which address", () => {
  // Two processes share the first socket, so it gives two listeners. The last line names no
  // process and gives none.
  const ss = [
    'LISTEN 0 511 127.0.0.1:3000 0.0.0.0:* users:(("node",pid=12,fd=18),("node",pid=13,fd=18))',
    'LISTEN 0 511       [::1]:5173      [::]:* users:(("node",pid=14,fd=3))',
    "LISTEN 0 128 *:22 *:*",
  ];
  const listeners = [
    { pid: 12, host: "127.0.0.1", port: 3000 },
    { pid: 13, host: "127.0.0.1", port: 3000 },
    { pid: 14, host: "::1", port: 5173 },
  ];
  expect(parseSs(ss.join("\n"))).toEqual(listeners);
  // The address before the first process line belongs to no known process and is skipped.
  const lsof = "n*:1\np12\nf18\nn127.0.0.1:3000\np13\nf18\nn127.0.0.1:3000\np14\nf3\nn[::1]:5173\n";
  expect(parseLsof(lsof)).toEqual(listeners);
});

it.each([
  ["0.0.0.0", "http://localhost:80/", "http://127.0.0.1:80/"],
  ["::1", "http://[::1]:80/", "http://[::1]:80/"],
  ["10.0.0.2", "http://10.0.0.2:80/", "http://10.0.0.2:80/"],
])("returns the addresses for a server on %s: shows %s", (host, display, probe) => {
  expect(addressesOf({ host, port: 80 })).toEqual({ display, probe });
});
