/*
 * Runs sign-in, token renewal, status and disconnect together against the test bench's Google
 * account, with the credentials file in a sandbox. Most tests sign in first: agree follows the
 * sign-in address and collects the returned parameters, and signIn hands them to the callback.
 * Several then replace or delay an answer from Google and check what the status reports or what
 * remains in the file.
 */
import { existsSync, readFileSync } from "node:fs";
import { join } from "node:path";
import { beforeEach, describe, expect, it } from "vitest";
import {
  type GoogleAccount,
  openGoogleAccount,
  openSandbox,
  type Sandbox,
} from "../../../test/bench/index.js";
import { setGoogleOAuthClient } from "./google-client.js";
import { disconnect, googleStatus } from "./google-procedures.js";
import { handleGoogleOAuthCallback, startGoogleAuth } from "./google-sign-in.js";
import { dropAccessToken, getGmailAccessToken } from "./google-token.js";

const PORT = 7890;

let google: GoogleAccount;
let sandbox: Sandbox;
beforeEach(async () => {
  google = await openGoogleAccount();
  sandbox = openSandbox({ apply: true, env: google.env });
  setGoogleOAuthClient(undefined, undefined);
  // The access token is cached in its module, so it outlasts a test. This call clears it only if
  // it equals the token named here.
  dropAccessToken("google-token");
});
const file = () => join(sandbox.dataDir, "google/credentials.json");
const stored = () => JSON.parse(readFileSync(file(), "utf8"));
const tokenCalls = () => google.requests.filter(({ path }) => path === "/token").length;

/** Returns the parameters with which Google's page sends the browser back. */
async function agree(url = startGoogleAuth(PORT).url): Promise<URLSearchParams> {
  // The parameters are in the redirect's Location header. Following the redirect would call the
  // callback address, where this test runs no server.
  const response = await fetch(url, { redirect: "manual" });
  return new URL(response.headers.get("location") ?? "").searchParams;
}

async function signIn(): Promise<void> {
  expect(await handleGoogleOAuthCallback(await agree(), PORT)).toEqual({ ok: true });
}

describe("a sign-in", () => {
  it("can be completed once, within ten minutes", async () => {
    const params = await agree();
    expect(await handleGoogleOAuthCallback(params, PORT)).toEqual({ ok: true });
    const late = await agree();
    // The limit is 600,000 ms and this time is at least 601,000 ms after the start, so the sign-in
    // has expired.
    const lateMs = Date.now() + 10 * 60_000 + 1_000;
    const error = "Unknown or expired state. Click Connect Gmail again.";
    const before = stored();
    expect(await handleGoogleOAuthCallback(params, PORT)).toEqual({ ok: false, error });
    expect(await handleGoogleOAuthCallback(late, PORT, lateMs)).toEqual({ ok: false, error });
    expect(stored()).toEqual(before);
  });

  it("looks up the address once for each account", async () => {
    google.replace("GET /gmail/v1/users/me/profile", { status: 403, json: {}, times: 1 });
    await signIn();
    expect(await googleStatus()).toMatchObject({ connected: true, email: null, hasDrive: true });
    // The failed request is remembered for this refresh token, so the address stays null although
    // Google would answer now. The next sign-in brings another refresh token and with it a new
    // request.
    expect(await googleStatus()).toMatchObject({ email: null });
    await signIn();
    expect(await googleStatus()).toMatchObject({ email: "me@agency.example" });
  });

  it("shows its status while Google is slow to name the account", async () => {
    google.replace("GET /gmail/v1/users/me/profile", { delayMs: 300, json: { emailAddress: "a@b.example" } });
    await signIn();
    // Waits 10 ms for an answer that takes 300 ms. The request goes on, and the polling below
    // shares it until the address is saved.
    expect(await googleStatus(10)).toMatchObject({ connected: true, email: null });
    await expect.poll(async () => (await googleStatus(10)).email).toBe("a@b.example");
  });

  it("ends if its token belongs to another client", async () => {
    await signIn();
    google.replace("POST /token", { status: 401, json: { error: "unauthorized_client" } });
    await expect(getGmailAccessToken()).rejects.toMatchObject({ code: "reauth-required" });
    expect(await googleStatus()).toMatchObject({ connected: false, needsReauth: true });
  });
});

describe("a late answer", () => {
  it("doesn't restore a disconnected account", async () => {
    await signIn();
    const calls = tokenCalls();
    google.replace("POST /token", { status: 400, json: { error: "invalid_grant" }, delayMs: 200 });
    const renewal = getGmailAccessToken();
    // The rejection is awaited only further down. Without a handler until then, Node would report
    // it as unhandled.
    renewal.catch(() => undefined);
    // Once the token request has arrived, the disconnect is sure to fall between request and
    // answer.
    await expect.poll(tokenCalls).toBe(calls + 1);
    await disconnect();
    await expect(renewal).rejects.toThrow();
    expect(existsSync(file())).toBe(false);
  });

  it("doesn't change a newer sign-in", async () => {
    await signIn();
    const calls = tokenCalls();
    const params = await agree();
    // Only the renewal gets this refusal. The code exchange of the new sign-in is the second token
    // call and gets the normal answer.
    google.replace("POST /token", { status: 400, json: { error: "invalid_grant" }, delayMs: 300, times: 1 });
    const renewal = getGmailAccessToken();
    renewal.catch(() => undefined);
    await expect.poll(tokenCalls).toBe(calls + 1);
    await handleGoogleOAuthCallback(params, PORT);
    const newer = stored();
    await expect(renewal).rejects.toThrow();
    // The refusal belongs to the old refresh token, so noteOnCredentials must leave the new
    // account unmarked.
    expect(stored()).toEqual(newer);
  });
});

it("disconnects at once, whatever Google answers", async () => {
  await signIn();
  google.replace("POST /revoke", { drop: true });
  expect(await disconnect()).toEqual({ ok: true });
  expect(existsSync(file())).toBe(false);
});
