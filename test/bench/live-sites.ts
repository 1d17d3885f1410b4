import { writeFileSync } from "node:fs";
import { createServer, type RequestListener } from "node:http";
import { createServer as createSecureServer } from "node:https";
import type { Server } from "node:net";
import { join, resolve } from "node:path";
import { pathToFileURL } from "node:url";
import { openAuthority } from "./certificates.js";
import { closeServer } from "./cloud-http.js";
import { fileSandbox } from "./sandbox.js";

/** What a page returns: a text, a status, a redirect, or whatever a function sends. */
export type LivePage = string | number | { to: string; status?: number } | RequestListener;

export interface LiveSites {
  /** Pages by full address, such as "https://shop.example/about". */
  pages: Record<string, LivePage>;
  /** The requested addresses, in order. */
  asked: string[];
  /** How many connections were made to names that lead to this machine itself. */
  trapped: number;
  /** How many connections were made to the sites. */
  connections: number;
  /** Environment variables with which a program finds the sites. */
  env: Record<string, string>;
  /**
   * Makes the test's own process find the sites, until the returned function is called. This process still doesn't
   * trust the sites' certificates.
   */
  lead(): Promise<() => void>;
}

export interface LiveSitesOptions {
  /** The names of the sites. They end with ".example". */
  names: readonly string[];
  /** Names that lead to this machine: "at once", or only from the second lookup on ("later"). */
  traps?: Record<string, "later" | "at once">;
  validTo?: Date;
}

const ADDRESS = "203.0.113.7";
const NETWORK = resolve(import.meta.dirname, "../stand-ins/live-network.mjs");

/**
 * Serves client websites that look to a program as if they were on the web. All names have the same address, and http
 * redirects to https.
 */
export async function openLiveSites(options: LiveSitesOptions): Promise<LiveSites> {
  const { names, traps = {}, validTo = new Date(Date.now() + 90 * 86_400_000) } = options;
  const sites: Pick<LiveSites, "pages" | "asked" | "trapped" | "connections"> = {
    ...{ pages: {}, asked: [], trapped: 0, connections: 0 },
  };
  const answer =
    (scheme: string): RequestListener =>
    (request, response) => {
      const url = `${scheme}://${request.headers.host}${request.url}`;
      sites.asked.push(url);
      const page = sites.pages[url] ?? (scheme === "http" ? { to: url.replace("http", "https") } : 404);
      if (typeof page === "function") page(request, response);
      else if (typeof page === "number") response.writeHead(page).end();
      else if (typeof page === "string") response.writeHead(200, { "content-type": "text/html" }).end(page);
      else response.writeHead(page.status ?? 301, { location: page.to }).end();
    };
  const authority = openAuthority();
  const certificate = authority.issue([...names, ...Object.keys(traps)], validTo);
  const plain = await listen(createServer(answer("http")));
  const secure = await listen(createSecureServer(certificate, answer("https")));
  const trap = await listen(createServer((_, response) => response.end("Inside")));
  for (const { server } of [plain, secure]) server.on("connection", () => (sites.connections += 1));
  trap.server.on("connection", () => (sites.trapped += 1));

  const network = {
    names: {
      ...Object.fromEntries(names.map((name) => [name, [[ADDRESS]]])),
      ...Object.fromEntries(
        Object.entries(traps).map(([name, when]) => [
          name,
          when === "later" ? [[ADDRESS], ["127.0.0.1"]] : [["127.0.0.1"]],
        ]),
      ),
    },
    places: {
      [`${ADDRESS}:80`]: plain.port,
      [`${ADDRESS}:443`]: secure.port,
      "127.0.0.1:80": trap.port,
      "127.0.0.1:443": trap.port,
    },
  };
  const authorityPath = join(fileSandbox().root, `authority-${secure.port}.pem`);
  writeFileSync(authorityPath, authority.pem);
  return Object.assign(sites, {
    env: {
      NODE_OPTIONS: `--import=${pathToFileURL(NETWORK).href}`,
      NODE_EXTRA_CA_CERTS: authorityPath,
      PLENARA_TEST_NETWORK: JSON.stringify(network),
    },
    async lead() {
      const stand: { leadConnections(given: typeof network): () => void } = await import(NETWORK);
      return stand.leadConnections(network);
    },
  });
}

async function listen<T extends Server & Parameters<typeof closeServer>[0]>(
  server: T,
): Promise<{ server: T; port: number }> {
  await new Promise<void>((done) => server.listen(0, "127.0.0.1", done));
  fileSandbox().onClose(() => closeServer(server));
  const address = server.address();
  return { server, port: typeof address === "object" && address ? address.port : 0 };
}
