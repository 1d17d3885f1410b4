import { createServer, type ServerResponse } from "node:http";
import { gzipSync } from "node:zlib";
import { fileSandbox } from "./sandbox.js";

type Page = string | number | ((response: ServerResponse) => void);

export interface ClientSite {
  url: string;
  /** What each path returns: a text, a status, or whatever a function sends. */
  pages: Record<string, Page>;
  /** The requested paths, in order. */
  asked: string[];
}

/** Serves a client's website on the loopback address. Returns 404 for paths that aren't in `pages`. */
export async function openClientSite(pages: Record<string, Page> = {}): Promise<ClientSite> {
  const asked: string[] = [];
  const server = createServer((request, response) => {
    const { url: path = "" } = request;
    asked.push(path);
    const page = pages[path] ?? pages[path.split("?")[0] ?? ""] ?? 404;
    if (typeof page === "function") page(response);
    else if (typeof page === "number") response.writeHead(page).end();
    else response.writeHead(200, { "content-type": "text/html; charset=utf-8" }).end(page);
  });
  await new Promise<void>((resolve) => server.listen(0, "127.0.0.1", resolve));
  fileSandbox().onClose(
    () =>
      new Promise<void>((resolve) => {
        server.close(() => resolve());
        server.closeAllConnections();
      }),
  );
  const address = server.address();
  const port = typeof address === "object" ? address?.port : 0;
  return { url: `http://127.0.0.1:${port}`, pages, asked };
}

/** Sends a byte now and then, and never ends the response. */
export function sendSlowly(response: ServerResponse): void {
  response.writeHead(200);
  const timer = setInterval(() => response.write("x"), 200);
  response.on("close", () => clearInterval(timer));
}

export const packed = (text: string) => (response: ServerResponse) => {
  response.writeHead(200, { "content-type": "application/gzip" }).end(gzipSync(text));
};

export const redirectTo = (location: string) => (response: ServerResponse) => {
  response.writeHead(301, { location }).end();
};
