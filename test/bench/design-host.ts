import { listenOnLoopback } from "./cloud-http.js";
import { fileSandbox } from "./sandbox.js";
import type { TeamCloud } from "./team-cloud.js";

/** The team cloud's public storage for published designs. */
export interface DesignHost {
  /** The public address. */
  url: string;
  /** The uploaded files, by key. */
  files: Map<string, Uint8Array>;
  /** Returns a file as visitors get it. Null if there is none. */
  read(path: string): Promise<string | null>;
  /** Called once, before the next request to the public address is answered. */
  beforeRead: (() => Promise<unknown>) | null;
  /** The team's list of sites. */
  sites: Record<string, unknown>[];
  /** What designs were made of, exactly as it was sent. `reviews` says who may review them. */
  combinations: unknown[];
  reviews: Map<string, unknown>;
  /** Emails to clients that haven't been sent yet. */
  emails: unknown[];
}

const TYPES: Readonly<Record<string, string>> = {
  html: "text/html; charset=utf-8",
  css: "text/css",
  js: "text/javascript",
  json: "application/json",
  svg: "image/svg+xml",
  png: "image/png",
};

/** Adds publishing to a team cloud, and configures it for the organization. */
export async function openDesignHost(cloud: TeamCloud): Promise<DesignHost> {
  const files = new Map<string, Uint8Array>();
  const server = await listenOnLoopback(async ({ path }) => {
    const { beforeRead } = host;
    host.beforeRead = null;
    await beforeRead?.();
    const key = keyOf(decodeURIComponent(path.slice(1)));
    const bytes = files.get(key);
    if (!bytes) return { status: 404, text: "Not found" };
    return { bytes, headers: { "content-type": TYPES[key.split(".").at(-1) ?? ""] ?? "" } };
  });
  fileSandbox().onClose(server.close);
  const host: DesignHost = {
    url: server.url,
    files,
    beforeRead: null,
    async read(path) {
      const response = await fetch(new URL(path, `${server.url}/`));
      return response.ok ? response.text() : null;
    },
    sites: cloud.sites.deployed,
    combinations: [],
    reviews: new Map(),
    emails: [],
  };

  cloud.handle("PUT /api/design-files/**", ({ bytes }, key = "") => {
    files.set(key, bytes);
    return { json: { ok: true } };
  });
  cloud.handle("POST /api/thumbnails", ({ body }) => {
    const { key }: { key: string } = Object(body);
    files.set(key, Buffer.from("picture"));
    return { json: { url: `${server.url}/${key}`, verified: true } };
  });
  cloud.handle("POST /api/dna-combinations", ({ body }) => {
    host.combinations.push(body);
    return { json: { ok: true } };
  });
  cloud.handle("PUT /api/review-designs/*", ({ body }, id = "") => {
    host.reviews.set(id, body);
    return { json: { ok: true } };
  });
  cloud.handle("POST /api/client-notifications/compose", ({ body }) => {
    host.emails.push(body);
    return { json: { ok: true } };
  });
  const reviewBaseUrl = "https://review.test";
  const config = { accountId: "acme", designsBucket: "designs", designsPublicUrl: server.url, reviewBaseUrl };
  const cloudflare = { configured: true, config, secrets: {} };
  const { connections } = cloud.orgConnections;
  cloud.orgConnections = { upstream: "live", connections: { ...Object(connections), cloudflare } };
  return host;
}

function keyOf(path: string): string {
  if (path === "" || path === "history.json") return `showcase/${path || "index.html"}`;
  if (path.startsWith("showcase-thumbnails/")) return path;
  return `designs/${path.endsWith("/") ? `${path}index.html` : path}`;
}
