/*
 * Measures work on client reviews against a test cloud: starting a card that comes with a large
 * film, merging many requests into one card, and resolving a thread. In all three `joinTeam` comes
 * first and the server starts afterwards, so the cloud settings are there when it comes up.
 * Threads are written straight into the test cloud, and the measured part then goes through the
 * server's API. The first row reports the longest stops of the server, the other two compare times
 * with bare requests to the cloud.
 */
import { setTimeout as sleep } from "node:timers/promises";
import { createServerContext } from "../server/boot/create-server-context.js";
import { loadConfig } from "../server/store/config.js";
import { openTeamCloud, type TeamCloud } from "../test/bench/index.js";
import { runProgram } from "../test/bench/program.js";
import type { Site } from "../test/flows/session-server.js";
import { startWatchedServer } from "./loop-stops.js";
import { compareTimes, type Measured, type Row } from "./measure.js";
import { apiOf, withSite } from "./site.js";

const VIDEO_BYTES = 200_000_000;
const DESIGNS = 20;
const REQUESTS = 60;
const MERGES = 5;
const CLOSINGS = 31;
const DISTANCE_MS = 20;
const SETTLING_MS = 5_000;

/**
 * Saves the address and token of a new test cloud in the sandbox's settings. Callers must do this
 * before they start the server.
 */
async function joinTeam({ sandbox }: Site): Promise<TeamCloud> {
  const cloud = await openTeamCloud();
  const settings = { enabled: true, workersUrl: cloud.url, apiToken: cloud.token };
  await runProgram(sandbox, ["config", "set", "cloud", JSON.stringify(settings)]);
  return cloud;
}

/**
 * The design ids here must match those that the callers use elsewhere: "design1" in the version of
 * a thread, and "design0" to "design19" on the merging board.
 */
const onDesign = (number: number) => ({ project_slug: "site", design_card_id: `design${number}` });

function stopsWhileCopying(): Promise<Measured> {
  return withSite(async (site) => {
    const cloud = await joinTeam(site);
    const server = await startWatchedServer(site.sandbox);
    const api = apiOf(server);
    const thread = cloud.reviews.write(
      { ...onDesign(1), body: "Use this film" },
      { "film.mp4": Buffer.alloc(VIDEO_BYTES) },
    );
    const version = { projectSlug: "site", clientSlug: "acme", designCardId: "design1", version: 1 };
    const { cardId } = await api.review.convertToCard.mutate({ ...version, threadId: thread });
    // Start another card before measuring, because the first start loads code that all later ones use.
    await api.session.start.mutate({ slug: "site", cardId: await site.addCard() });
    // Lets what the first start set off come to rest, so that its stops don't fall into the
    // measured time.
    await sleep(SETTLING_MS);
    const begin = Date.now();
    await api.session.start.mutate({ slug: "site", cardId });
    return server.longestStops(begin);
  });
}

function merging(): Promise<Measured> {
  return withSite(async (site) => {
    const cloud = await joinTeam(site);
    // Delays each answer, because what counts is how often a merge waits for a distant cloud.
    cloud.handle("* /**", async () => {
      await sleep(DISTANCE_MS);
      return undefined;
    });
    const board = cloud.addProject("site");
    // Threads are spread over these designs, so each of them needs a card on the cloud's board.
    for (let design = 0; design < DESIGNS; design++)
      board.cards.push({ id: `design${design}`, title: "Home", column_id: "done", position: design });
    const { registry } = createServerContext(await loadConfig());
    await registry.updateMeta("site", { cloudSynced: true });
    const { api } = await site.serve();
    const headers = { authorization: `Bearer ${cloud.token}`, "content-type": "application/json" };
    const ask = async (path: string, method = "GET", body?: object) =>
      (
        await fetch(cloud.url + path, { method, headers, ...(body && { body: JSON.stringify(body) }) })
      ).text();
    // Lives outside the runs, so that no id is used twice: the first run creates "script0" to
    // "script19", the next begins with "script20".
    let cards = 0;
    return compareTimes(
      MERGES,
      async () => {
        // The script waits for each answer before it asks again. That makes 2 requests here and 4
        // for each of the 20 designs, 82 in all, or about 1.6 seconds of delay at 20 ms each.
        await ask("/api/projects/site/cards");
        await ask("/api/projects/site/columns");
        for (let design = 0; design < DESIGNS; design++) {
          await ask(`/api/review-comments?projectSlug=site&designCardId=design${design}&version=1`);
          const id = `script${cards++}`;
          await ask("/api/projects/site/cards", "POST", {
            id,
            title: "Blue",
            columnId: "backlog",
            prompt: "Blue",
          });
          await ask(`/api/projects/site/cards/${id}`, "PUT", { notes: "{}" });
          await ask(`/api/projects/site/cards/${id}`);
        }
      },
      () => {
        // The remainder spreads 60 threads over 20 designs, three on each: threads 0, 20 and 40
        // belong to "design0". Each call writes new threads, so no merge gets those of an earlier
        // one.
        const threads = Array.from({ length: REQUESTS }, (_, at) => ({
          ...{ projectSlug: "site", clientSlug: "acme", designCardId: `design${at % DESIGNS}`, version: 1 },
          threadId: cloud.reviews.write({ ...onDesign(at % DESIGNS), body: "Blue" }),
        }));
        return api.review.convertThreadsToCard.mutate({ threads });
      },
    );
  });
}

function resolving(): Promise<Measured> {
  return withSite(async (site) => {
    const cloud = await joinTeam(site);
    const { api } = await site.serve();
    const id = cloud.reviews.write({ ...onDesign(1), body: "Blue" });
    const headers = { authorization: `Bearer ${cloud.token}`, "content-type": "application/json" };
    const body = JSON.stringify({ status: "resolved" });
    // Both sides set the same status on the same thread, so it is already resolved in every call
    // but the first.
    return compareTimes(
      CLOSINGS,
      async () =>
        (await fetch(`${cloud.url}/api/review-comments/${id}`, { method: "PATCH", headers, body })).text(),
      () =>
        api.review.resolveThread.mutate({
          ...{ projectSlug: "site", designCardId: "design1", version: 1, id, status: "resolved" },
        }),
    );
  });
}

export const reviewRows: readonly Row[] = [
  {
    path: "longest stop while a client's film of 200 MB is copied",
    tool: "an idle process",
    unit: "ms",
    aim: { atMost: 50 },
    measure: stopsWhileCopying,
  },
  {
    path: "merging 60 client requests, the cloud 20 ms away",
    tool: "the same requests in a script",
    unit: "ms",
    aim: { times: 1.3 },
    measure: merging,
  },
  {
    path: "resolving a client's thread",
    tool: "its PATCH alone",
    unit: "ms",
    aim: { more: 20 },
    measure: resolving,
  },
];
