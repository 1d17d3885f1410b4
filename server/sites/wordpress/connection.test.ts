import { describe, expect, it, vi } from "vitest";
import { probeWordpressSite, wordpressConnectionState } from "./connection.js";
import { LastKnown } from "./last-known.js";
import { profileRefusal, rirorazProfileSlug, rirorazSyncStatus } from "./riroraz.js";

const site = { siteUrl: "https://acme.example/", wpUsername: "ann", wpAppPassword: "right" };
const LOGIN = `Basic ${Buffer.from("ann:right").toString("base64")}`;

/**
 * Creates a `fetch` that answers like a WordPress site: it redirects http to https and the bare name to "www.", answers
 * requests without a login, and refuses a wrong one.
 */
function wordpress({ https = true } = {}) {
  const asked: string[] = [];
  const ask: typeof fetch = async (input, init) => {
    const url = new URL(String(input));
    const login = new Headers(init?.headers).get("authorization");
    asked.push(`${url.href}${login ? " with login" : ""}`);
    const lead = (location: string) => new Response(null, { status: 301, headers: { location } });
    if (https && url.protocol === "http:") return lead(`https://${url.host}${url.pathname}`);
    if (url.hostname === "acme.example") return lead(`//www.acme.example${url.pathname}`);
    if (url.hostname === "moved.example") return lead("https://evil.example/wp-json/");
    return new Response("{}", { status: login === null || login === LOGIN ? 200 : 401 });
  };
  return { ask, asked };
}

describe("probeWordpressSite", () => {
  it("keeps the login when it follows the site's own redirects", async () => {
    const { ask, asked } = wordpress();
    expect(await probeWordpressSite({ ...site, siteUrl: "http://acme.example" }, { fetch: ask })).toEqual({
      ok: true,
    });
    expect(asked).toEqual([
      "http://acme.example/wp-json/",
      "https://acme.example/wp-json/ with login",
      "https://www.acme.example/wp-json/ with login",
    ]);
  });

  it.each([
    ["a wrong password", { ...site, wpAppPassword: "wrong" }, "HTTP 401"],
    ["a site that has moved", { ...site, siteUrl: "https://moved.example" }, "redirects to evil.example"],
  ])("reports %s", async (_, entry, reason) => {
    expect(await probeWordpressSite(entry, { fetch: wordpress().ask })).toEqual({ ok: false, reason });
  });

  it("sends the login over plain http only to a site that doesn't redirect to https", async () => {
    const { ask, asked } = wordpress({ https: false });
    const plain = { ...site, siteUrl: "http://www.acme.example" };
    expect(await probeWordpressSite(plain, { fetch: ask })).toEqual({ ok: true });
    const url = "http://www.acme.example/wp-json/";
    expect(asked).toEqual([url, `${url} with login`]);
  });

  it("recognizes the sign-in page of a network, and sends it no login", async () => {
    const logins: (string | null)[] = [];
    const portal: typeof fetch = async (_, init) => {
      logins.push(new Headers(init?.headers).get("authorization"));
      return new Response("<html>", { headers: { "content-type": "text/html; charset=utf-8" } });
    };
    const probe = await probeWordpressSite({ ...site, siteUrl: "http://acme.example" }, { fetch: portal });
    expect(probe).toEqual({ ok: false, reason: "answered with a web page" });
    expect(logins).toEqual([null]);
  });

  it("gives up on a silent site", async () => {
    const silent: typeof fetch = (_, init) =>
      new Promise((_, reject) => {
        init?.signal?.addEventListener("abort", () => reject(init.signal?.reason));
      });
    const probe = await probeWordpressSite(site, { fetch: silent, timeoutMs: 1 });
    expect(probe).toEqual({ ok: false, reason: expect.stringContaining("timeout") });
  });
});

it.each([
  [{ registryEntry: null }, "not-registered"],
  [{ eligible: false }, "no-credentials"],
  [{ inSync: false }, "not-synced"],
  [{ probe: null }, "unreachable"],
  [{ probe: { ok: false as const, reason: "HTTP 401" } }, "unreachable"],
  [{}, "connected"],
])("judges a connection with %j as %s", (facts, state) => {
  const fine = { registryEntry: { id: "1", name: "Acme" }, eligible: true, inSync: true };
  expect(wordpressConnectionState({ ...fine, probe: { ok: true }, ...facts }).state).toBe(state);
});

it("returns the last answer and asks again in the background, at most once a minute", async () => {
  let time = 0;
  const known = new LastKnown<number>(() => time);
  let answer = 0;
  const ask = vi.fn(async () => ++answer);
  expect(await Promise.all([known.get("a", ask), known.get("a", ask)])).toEqual([1, 1]);
  time = 59_999;
  expect(await known.get("a", ask)).toBe(1);
  expect(ask).toHaveBeenCalledOnce();
  time = 60_000;
  expect([await known.get("a", ask), await known.get("a", ask)]).toEqual([1, 2]);
  expect(ask).toHaveBeenCalledTimes(2);
});

describe("riroraz profiles", () => {
  const entry = (name: string, siteUrl: string) => ({ ...site, id: name, name, siteUrl });

  it("are in sync even if their mode differs", () => {
    const profile = { host: "acme.example", username: "ann", app_password: "right", mode: "full" as const };
    const sites = { acme: profile };
    expect(rirorazProfileSlug(" Acme.Shop  (Prod) ")).toBe("acme-shop-prod");
    expect(rirorazSyncStatus([entry("Acme", "https://acme.example")], { sites })).toMatchObject([
      { eligible: true, inSync: true },
    ]);
    expect(rirorazSyncStatus([entry("constructor", "https://x.example")], { sites })).toMatchObject([
      { eligible: true, inSync: false },
    ]);
  });

  it.each([
    ["Acme (prod)", "https://acme.example", /"Acme \(prod\)" .* and "Acme Prod" .* "acme-prod"/],
    ["Акме", "https://acme.example", /gives no riroraz profile name/],
    ["Acme prod", "https://other.example/shop", null],
  ])("lead to one site, or are refused: %s", (name, siteUrl, refusal) => {
    const reason = profileRefusal(entry(name, siteUrl), [entry("Acme Prod", "https://other.example")]);
    if (refusal) expect(reason).toMatch(refusal);
    else expect(reason).toBeNull();
  });
});
