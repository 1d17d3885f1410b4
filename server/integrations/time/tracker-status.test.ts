/*
 * Takes each tracker through its four states in one test, against bench servers. The order
 * matters: each step after the first starts from the configuration that the step before it left.
 */
import { expect, it, vi } from "vitest";
import { openClockify, openMarrowby, openSandbox, openTeamwork } from "../../../test/bench/index.js";
import { updateConfig } from "../../store/config.js";
import { trackerStatus } from "./tracker-status.js";

it.each([
  ["teamwork", "GET /me.json", "Ada Byron", "key"],
  ["clockify", "GET /user", "Ada", "key"],
  ["marrowby", "GET /api/v1/integration/whoami", "Ada", "token"],
] as const)("reports whether %s accepts its saved key", async (tracker, route, name, secret) => {
  openSandbox({ apply: true });
  const [teamwork, clockify, marrowby] = await Promise.all([openTeamwork(), openClockify(), openMarrowby()]);
  // Clockify's address comes from the environment here, while the other two addresses are saved
  // together with the keys below.
  vi.stubEnv("PLENARA_CLOCKIFY_API_URL", clockify.url);
  const save = (teamworkApiKey: string, clockifyApiKey: string, marrowbyApiToken: string) =>
    updateConfig((config) => {
      const urls = { teamworkSiteUrl: teamwork.url, marrowbyBaseUrl: marrowby.url };
      Object.assign(config, urls, { teamworkApiKey, clockifyApiKey, marrowbyApiToken });
    });
  expect(await trackerStatus({ tracker })).toMatchObject({ state: "missing" });
  await save("ada-key", "clock-key", "ticket-token");
  expect(await trackerStatus({ tracker })).toEqual({ state: "connected", text: `Connected as ${name}` });
  await save("old", "old", "old");
  const service = { teamwork: "Teamwork", clockify: "Clockify", marrowby: "Marrowby" }[tracker];
  const text = `${service} did not accept this ${secret}.`;
  expect(await trackerStatus({ tracker })).toEqual({ state: "refused", text });
  // The dropped request fails without a status of 401 or 403, so the key isn't blamed, although
  // "old" is still saved.
  ({ teamwork, clockify, marrowby })[tracker].replace(route, { drop: true });
  const { state, text: reason } = await trackerStatus({ tracker });
  // Compares only the start, because the rest comes from the error's own message.
  expect([state, reason]).toEqual(["unreachable", expect.stringMatching(`^Could not reach ${service}`)]);
});
