import { beforeEach, describe, expect, it, vi } from "vitest";
import type { AppConfig } from "../../../common/records/config.js";
import { defaultConfig } from "../../../common/records/default-config.js";
import { type FennickService, openFennick, openTeamCloud } from "../../../test/bench/index.js";
import { forgetOrgConnections, loadOrgConnections } from "../../store/cloud/org-connections.js";
import { derivePrompt, requireStudio, resolveStudioClient, runStudioJob } from "./studio-client.js";

let fennick: FennickService;
beforeEach(async () => {
  forgetOrgConnections();
  fennick = await openFennick();
});

const configOf = (changes: Partial<AppConfig>) => ({ ...defaultConfig(), ...changes });
/**
 * The spaces and slashes around the address are there on purpose: the client has to strip them, or
 * the expected addresses below wouldn't match.
 */
const direct = () => ({ studioBaseUrl: ` ${fennick.url}// `, studioToken: fennick.token });

/**
 * Begins with a space because it is added to a message that already ends in a full stop.
 */
const MAY_HAVE_BEGUN = " The job may have started anyway, and each job costs money.";

async function openCloud() {
  // The token is set through the environment, while the settings carry just the address, with a
  // slash at its end that the client has to remove.
  const cloud = await openTeamCloud();
  vi.stubEnv("VOXBURY_API_TOKEN", cloud.token);
  const settings = { enabled: true, workersUrl: `${cloud.url}/`, mcpTransport: "http" as const };
  return { cloud, settings };
}

describe("resolveStudioClient", () => {
  it("prefers the machine's own studio to a cloud whose team has one", async () => {
    expect(resolveStudioClient(configOf({}))).toEqual({
      error: expect.stringMatching(/^Fennick is unavail/),
    });
    const { cloud, settings } = await openCloud();
    // Has the studio's address but no token, so the direct way isn't complete and the cloud is
    // asked.
    const config = configOf({ cloud: settings, studioBaseUrl: fennick.url });
    // The cloud can be used, but no connections are loaded yet, so the feature gate's reason comes
    // back.
    expect(resolveStudioClient(config)).toEqual({ error: "Your organization hasn't set this up yet." });
    fennick.serveThrough(cloud);
    await loadOrgConnections(async () => cloud.orgConnections);
    const proxy = requireStudio(config);
    expect([proxy.kind, proxy.url("/jobs")]).toEqual(["proxy", `${cloud.url}/api/studio/jobs`]);
    expect((await proxy.manifest()).cartridges).toMatchObject([{ id: "image", outExt: "png" }]);
    // Nothing has reached the studio at its own address so far, though the config names it.
    expect(fennick.requests).toEqual([]);

    const own = requireStudio({ ...config, ...direct() });
    expect([own.kind, own.url("")]).toEqual(["direct", `${fennick.url}/api`]);
    expect(await derivePrompt(own, "rain")).toEqual({ prompt: "A picture of rain" });
    expect(fennick.requests[0]?.headers).toMatchObject({ "user-agent": "Plenara" });
  });

  // A 402 is a clear refusal and gets no warning about cost. After a 500, an unreadable answer or
  // a lost connection the job may exist, so the warning follows. The long text shows that a reason
  // is cut to 300 characters.
  it.each([
    [{ status: 402, json: { error: "no credits" } }, "BAD_REQUEST", "Fennick 402: no credits"],
    [
      { status: 500, text: "x".repeat(400) },
      "BAD_GATEWAY",
      `Fennick 500: ${"x".repeat(300)}.${MAY_HAVE_BEGUN}`,
    ],
    [{ text: "<html>" }, "BAD_GATEWAY", `Fennick's answer could not be read.${MAY_HAVE_BEGUN}`],
    [{ text: "" }, "BAD_GATEWAY", "Fennick accepted the job but returned no job id"],
    [{ drop: true }, "BAD_GATEWAY", `Fennick could not be reached.${MAY_HAVE_BEGUN}`],
  ])("explains the answer %j", async (reply, code, message) => {
    fennick.replace("POST /api/jobs", reply);
    const studio = requireStudio(configOf(direct()));
    await expect(studio.createJob("image", {})).rejects.toMatchObject({ code, message });
  });
});

describe("runStudioJob", () => {
  // The empty `sleep` lets the polling run without real pauses.
  const run = (timeoutMs: number, sleep: () => Promise<void> = async () => undefined) =>
    runStudioJob(requireStudio(configOf(direct())), "image", { prompt: "rain" }, { timeoutMs, sleep });

  it("keeps asking after temporary failures, and starts the job only once", async () => {
    fennick.next = { looksLeft: 2 };
    const lost = [{ drop: true }, { status: 503, json: { error: "busy" } }];
    for (const reply of lost) fennick.replace("GET /api/jobs/*", { ...reply, times: 1 });
    expect(await run(60_000)).toBe(`${fennick.url}/assets/0`);
    expect([...fennick.jobs.values()]).toMatchObject([{ cartridgeId: "image", args: { prompt: "rain" } }]);
    // Two lost answers, two looks at an unfinished job and the one that finds it done make five.
    expect(fennick.requestsTo("GET /api/jobs/*")).toHaveLength(5);
  });

  // With a limit of 0 a job that is done at the last look still counts, while one that needs
  // another look times out.
  it("asks once more when the time is up", async () => {
    expect(await run(0)).toBe(`${fennick.url}/assets/0`);
    fennick.next = { looksLeft: 1 };
    await expect(run(0)).rejects.toThrow("Fennick timed out on image after 0s");
  });

  it.each([
    [{ json: { status: "done", assetUrl: null } }, "Fennick finished image but returned no asset"],
    [{ json: { status: "error" } }, "Fennick failed on image: unknown error"],
    [{ json: { status: "error", error: "too dark" } }, "Fennick failed on image: too dark"],
    [{ status: 404, json: { error: "unknown job" } }, "Fennick 404: unknown job"],
  ])("throws for %j", async (reply, message) => {
    fennick.replace("GET /api/jobs/*", reply);
    await expect(run(60_000)).rejects.toThrow(message);
  });
});
