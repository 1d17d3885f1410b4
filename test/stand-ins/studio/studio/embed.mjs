/*
 * Serves a few fixed routes on this machine, enough to test how a program starts, uses and loses
 * the studio. Starting first writes the given options to the data folder, then listens, and
 * returns the address with a `close` method. Closing leaves a file named "closed" there, so a test
 * can read from the folder what happened.
 */
import { mkdir, readFile, writeFile } from "node:fs/promises";
import { createServer } from "node:http";
import { join } from "node:path";

/**
 * Stands in for a build of the design studio. `STUDIO_STAND_IN` controls how it starts: "hangs" never finishes, "fails"
 * throws. `/compute?ms=` blocks its thread, `/crash` ends it.
 */
export async function startStudio(options) {
  const how = process.env.STUDIO_STAND_IN;
  if (how === "fails") throw new Error("no port");
  // The interval keeps the process alive. A pending promise alone wouldn't.
  if (how === "hangs") await new Promise(() => setInterval(() => undefined, 1_000));
  await mkdir(options.dataDir, { recursive: true });
  await writeFile(join(options.dataDir, "options.json"), JSON.stringify(options));

  const server = createServer(async (request, response) => {
    const { pathname, searchParams } = new URL(request.url, "http://studio");
    if (pathname === "/editor/") {
      response.writeHead(200, { "content-type": "text/html; charset=utf-8" });
      response.end(await readFile(join(options.editorDir, "index.html")));
    } else if (pathname === "/api/manifest") {
      response.end('{"cartridges":[]}');
    } else if (pathname === "/compute") {
      const end = Date.now() + Number(searchParams.get("ms"));
      while (Date.now() < end);
      response.end("done");
    } else if (pathname === "/crash") {
      // Thrown outside the handler's promise, so it is an uncaught exception.
      setImmediate(() => {
        throw new Error("out of colours");
      });
    } else {
      response.writeHead(404).end();
    }
  });
  await new Promise((resolve) => server.listen(options.port, "127.0.0.1", resolve));
  // With port 0 the system chooses one, so the real port is read back.
  const { port } = server.address();
  return {
    port,
    url: `http://127.0.0.1:${port}`,
    async close() {
      await writeFile(join(options.dataDir, "closed"), "");
      // Otherwise, open connections could keep the server from ending.
      server.closeAllConnections();
      server.close();
    },
  };
}
