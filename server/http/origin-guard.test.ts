/*
 * Runs both checks of the origin guard against tables of request headers, without a server. Each
 * row spreads a set of valid headers and then overrides single fields, so a refusal can be traced
 * to the field that differs.
 */
import type { IncomingHttpHeaders, IncomingMessage } from "node:http";
import { expect, it } from "vitest";
import { isSameOriginRequest, isSameSiteFrame } from "./origin-guard.js";

const host = "127.0.0.1:7890";
/**
 * What a browser sends when a link on another site is clicked. It passes only as a top-level
 * navigation, so the rows below change the mode or destination, or add an origin.
 */
const link = { "sec-fetch-site": "cross-site", "sec-fetch-mode": "navigate", "sec-fetch-dest": "document" };
const frame = { "sec-fetch-site": "same-site", "sec-fetch-mode": "navigate", "sec-fetch-dest": "iframe" };

/**
 * The checks read nothing but `headers`, so the object has no other property and no prototype.
 */
function requestWith(headers: IncomingHttpHeaders): IncomingMessage {
  return Object.assign(Object.create(null), { headers });
}

it.each<[string, IncomingHttpHeaders, boolean]>([
  ["a program of this machine", { host }, true],
  ["the other loopback names", { host: "LocalHost:7890" }, true],
  ["an IPv6 address with a port", { host: "[::1]:7890" }, true],
  ["a bare IPv6 address", { host: "::1" }, true],
  ["a bracket that never closes", { host: "[::1" }, false],
  ["no host", {}, false],
  ["an address of the network", { host: "192.168.1.5:7890" }, false],
  ["a name that a website points here", { host: "127.0.0.1.example.test:7890" }, false],
  ["the page itself", { host, origin: `http://${host}`, "sec-fetch-site": "same-origin" }, true],
  ["an address typed by the user", { host, "sec-fetch-site": "none" }, true],
  ["the page under the other loopback name", { host, origin: "http://localhost:7890" }, false],
  ["a page on another port", { host, origin: "http://127.0.0.1:5173" }, false],
  ["a secure page", { host, origin: `https://${host}` }, false],
  ["a page without an origin", { host, origin: "null" }, false],
  ["a link on a website", { host, ...link }, true],
  ["a script of a website", { host, ...link, "sec-fetch-mode": "cors", "sec-fetch-dest": "empty" }, false],
  ["a website that frames the page", { host, ...link, "sec-fetch-dest": "iframe" }, false],
  ["a form of a website", { host, ...link, origin: "https://example.test" }, false],
])("checks whether to answer %s", (_, headers, passes) => {
  expect(isSameOriginRequest(requestWith(headers))).toBe(passes);
});

it.each<[string, IncomingHttpHeaders, boolean]>([
  ["the page", { host, ...frame }, true],
  ["a website", { host, ...frame, "sec-fetch-site": "cross-site" }, false],
  ["a script", { host, ...frame, "sec-fetch-mode": "cors" }, false],
  ["a page under a foreign name", { host: "example.test", ...frame }, false],
])("checks whether a preview may be shown in a frame of %s", (_, headers, passes) => {
  expect(isSameSiteFrame(requestWith(headers))).toBe(passes);
});
