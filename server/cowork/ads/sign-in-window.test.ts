/*
 * Tests the sign-in window with a real browser process and a small local server in place of
 * Google. The first test follows one window through its life: opened, left alone by a cached
 * listing, closed when an agent needs the browser, opened again and ended with the server. The
 * cookie that the local server sets shows whether the sign-in outlives the window. The second test
 * covers a browser that fails to start.
 */
import { writeFileSync } from "node:fs";
import { createServer } from "node:http";
import { join } from "node:path";
import { expect, it } from "vitest";
import { adsAnswers, installAdsBrowser } from "../../../test/bench/google-ads.js";
import { agentLog, isAlive, openSandbox, steerAgent } from "../../../test/bench/index.js";
import { stopBoundRuns } from "../../lib/process/until-server-stops.js";
import { listIdentities } from "./accounts/cached-lists.js";
import { holderOfProfile } from "./browser-profile.js";
import { openSignInWindow } from "./sign-in-window.js";

/** Stands in for Google, and records the cookies of each request. */
async function openSignInPage() {
  // The same array is returned to the test and filled by later requests, so the test can poll it.
  const visits: { path: string; cookie: string }[] = [];
  const server = createServer(({ url: path = "", headers }, response) => {
    visits.push({ path, cookie: headers.cookie ?? "" });
    // `Max-Age` makes the cookie persistent. A session cookie could be gone once the window
    // closes, and the test would prove nothing.
    response.writeHead(200, { "content-type": "text/html", "set-cookie": "user=ana; Max-Age=90000" });
    response.end("Welcome");
  });
  // Port 0 lets the system choose a free port, which is read from `address()` afterwards.
  await new Promise<void>((resolve) => server.listen(0, "127.0.0.1", resolve));
  const address = server.address();
  return {
    visits,
    url: `http://127.0.0.1:${typeof address === "object" && address?.port}`,
    close: () => new Promise((resolve) => server.close(resolve)),
  };
}

it("opens a window that stays until an agent needs the browser, and keeps the sign-in", async () => {
  const sandbox = openSandbox({ apply: true });
  installAdsBrowser(sandbox);
  steerAgent(sandbox.agentDir, { printAnswers: [adsAnswers.identities] });
  const google = await openSignInPage();
  sandbox.onClose(google.close);

  await openSignInWindow(`${google.url}/sign-in`);
  // Looks for one matching visit instead of comparing the list, since a browser may request other
  // paths as well. The empty cookie shows that the profile starts out signed out.
  await expect
    .poll(() => google.visits, { timeout: 30_000 })
    .toContainEqual({ path: "/sign-in", cookie: "" });
  const holder = await holderOfProfile();
  // Listing the accounts in the meantime doesn't close the window.
  expect(await listIdentities()).toMatchObject({ identities: [], signedOut: true });
  // The same process still holds the profile and the agent's log is empty, so the listing started
  // no agent.
  expect([await holderOfProfile(), agentLog(sandbox.agentDir)]).toEqual([holder, []]);

  // A refresh needs the browser, so the window has to give way. Afterwards nobody holds the
  // profile.
  expect((await listIdentities({ refresh: true })).identities).toHaveLength(2);
  expect(await holderOfProfile()).toBeNull();
  await openSignInWindow(`${google.url}/again`);
  // The cookie set during the first visit comes back from a new window, so it was saved when the
  // first one closed.
  await expect
    .poll(() => google.visits, { timeout: 30_000 })
    .toContainEqual({ path: "/again", cookie: "user=ana" });

  // The window closes when the server stops.
  const pid = (await holderOfProfile())?.pid ?? 0;
  stopBoundRuns();
  await expect.poll(() => isAlive(pid), { timeout: 30_000 }).toBe(false);
});

it("reports that no window can be opened", async () => {
  const sandbox = openSandbox({ apply: true, standIns: [] });
  // This browser exits at once with code 1, well within the second that `openSignInWindow` waits
  // before it reports success.
  writeFileSync(join(sandbox.binDir, "google-chrome"), "#!/bin/sh\nexit 1\n", { mode: 0o755 });
  await expect(openSignInWindow("http://127.0.0.1:9")).rejects.toThrow("could not open a window");
});
