/*
 * Fills a site with 20 blueprints, one of them large, and times the server's work on them against
 * a barer equivalent. The four measurements are listing, saving a board, starting a session, and
 * the longest stop of the event loop during saves. Each one opens its own site and calls
 * `fillLibrary` first, so no measurement sees the files of another. The results go back as `bare`
 * and `ours`, and `labRows` pairs them with the limit they are held to.
 */
import { mkdirSync, writeFileSync } from "node:fs";
import { stat } from "node:fs/promises";
import { join } from "node:path";
import { type Blueprint, type BlueprintBoard, blueprintSchema } from "../common/records/blueprint.js";
import { createAppCaller } from "../server/api/app-router.js";
import { createServerContext } from "../server/boot/create-server-context.js";
import { BlueprintStore } from "../server/lab/store/blueprint-store.js";
import { loadConfig } from "../server/store/config.js";
import { updateJsonFile } from "../server/store/json-file.js";
import { getBlueprintPath, getBlueprintsDir } from "../server/store/paths.js";
import { startServer } from "../test/bench/server.js";
import type { Site } from "../test/flows/session-server.js";
import { agentEvent } from "../test/stand-ins/claude/control.js";
import { startWatchedServer } from "./loop-stops.js";
import { compareTimes, type Measured, median, type Row } from "./measure.js";
import { apiOf, fillRepo, withSite } from "./site.js";

const LABS = 20;
const BOARDS = 10;
const NODES = 40;
const EDGES = 50;
const FILES = 1_000;
/**
 * An odd number leaves one value in the middle: of 15 sorted times, `median` takes index 7.
 */
const RUNS = 15;

const listOf = <T>(length: number, make: (at: number) => T) => Array.from({ length }, (_, at) => make(at));

/**
 * Joins neighbouring nodes to a ring, because `end` wraps around at the last id. With 40 ids, edge
 * 39 leads from node 39 back to node 0, and edges 40 to 49 join the pairs 0-1 to 9-10 a second
 * time under ids of their own.
 */
function boardOf(ids: readonly string[]): BlueprintBoard {
  const end = (at: number) => ({ nodeId: ids[at % ids.length] ?? "", handle: "right" }) as const;
  return {
    nodes: ids.map((id, at) => ({
      ...{ id, type: "service", name: `Service ${at}`, x: at * 20, y: at * 10, w: 192, h: 96 },
      description: "Takes the orders of the shop and hands them on to whoever has to know of them.",
    })),
    edges: listOf(EDGES, (at) => ({
      ...{ id: crypto.randomUUID(), source: end(at), target: end(at + 1), label: "hands on", condition: "" },
      ...{ arrow: "forward", lineStyle: "solid", shape: "curved", bend: null, color: null },
    })),
  };
}

/**
 * Creates a library like that of a team after a year. Its first blueprint is large, and each of its boards has a full
 * history.
 */
function fillLibrary({ repo }: Site): Blueprint {
  // One fewer than `BOARDS`, because "root" is itself one of the boards.
  const inner = listOf(BOARDS - 1, () => crypto.randomUUID());
  const keys = ["root", ...inner];
  const boards = Object.fromEntries(
    keys.map((key, at) => {
      const ids = listOf(NODES, () => crypto.randomUUID());
      // The first nine nodes of the root board bear the ids that are also the keys of the inner
      // boards. `slice` drops as many fresh ids, so that the root board has 40 nodes like the
      // others: 9 + 31.
      return [key, boardOf(at === 0 ? [...inner, ...ids.slice(inner.length)] : ids)];
    }),
  );
  const at = new Date().toISOString();
  const step = (key: string) => ({ board: boards[key], pruned: {}, at });
  // The steps of a board share one object in memory, but JSON has no references, so the file
  // spells out each step. Ten boards with 20 steps make 200 copies beside the ten current boards.
  const undo = Object.fromEntries(keys.map((key) => [key, listOf(20, () => step(key))]));
  const labs = listOf(LABS, (count) =>
    blueprintSchema.parse({
      ...{ id: crypto.randomUUID(), name: `Lab ${count}`, linkedDir: repo, createdAt: at, updatedAt: at },
      ...(count === 0 && { boards, undo, syncSlug: "large" }),
    }),
  );
  mkdirSync(getBlueprintsDir(), { recursive: true });
  for (const lab of labs) writeFileSync(getBlueprintPath(lab.id), JSON.stringify(lab, null, 2));
  const [large] = labs;
  if (!large) throw new Error("The library is empty.");
  return large;
}

function listing(): Promise<Measured> {
  return withSite(async (site) => {
    fillLibrary(site);
    const app = createAppCaller(createServerContext(await loadConfig()));
    const list = () => app.blueprint.list({ dir: site.repo });
    // This call isn't timed. It yields the paths for the bare side, and the timed calls then find
    // files that haven't changed since.
    const paths = (await list()).map(({ id }) => getBlueprintPath(id));
    return compareTimes(RUNS, () => Promise.all(paths.map((path) => stat(path))), list);
  });
}

function saving(): Promise<Measured> {
  return withSite(async (site) => {
    const { id, boards } = fillLibrary(site);
    const store = new BlueprintStore();
    const board = boards.root ?? boardOf([]);
    // A first save outside the timing. The timed ones store the same board again, through the same
    // store object.
    await store.saveBoard(id, "root", board);
    return compareTimes(
      RUNS,
      () => updateJsonFile<object>(getBlueprintPath(id), (stored) => ({ ...stored })),
      () => store.saveBoard(id, "root", board),
    );
  });
}

/** Both measurements use the same library. Only in the second is a Lab linked to the card's repository. */
function startOfCard(): Promise<Measured> {
  return withSite(async (site) => {
    const { sandbox, repo } = site;
    await fillRepo(site, FILES);
    const { id: blueprintId } = fillLibrary(site);
    const api = apiOf(await startServer(sandbox));
    // Returns the time from the request until the agent reports its start in the card's own
    // folder. As this is a number, `compareTimes` uses it instead of timing the call, which leaves
    // out linking the folder and adding the card. Both ends are wall-clock times, because the
    // agent's comes as a date in text.
    const start = async (linkedDir: string) => {
      await api.blueprint.setLinkedDir.mutate({ blueprintId, linkedDir });
      const cardId = await site.addCard();
      const folder = join(sandbox.worktreeDir, cardId);
      const begin = Date.now();
      await api.session.start.mutate({ slug: "site", cardId });
      const { at } = await agentEvent(sandbox.agentDir, "start", ({ cwd }) => cwd === folder);
      return Date.parse(at) - begin;
    };
    // The result is dropped, so that costs of the very first start fall on neither side.
    await start(repo);
    return compareTimes(
      7,
      () => start(sandbox.home),
      () => start(repo),
    );
  });
}

function stopWhileSaving(): Promise<Measured> {
  return withSite(async (site) => {
    const { id: blueprintId, boards } = fillLibrary(site);
    const server = await startWatchedServer(site.sandbox);
    const api = apiOf(server);
    const board = boards.root ?? boardOf([]);
    const save = () => api.blueprint.saveBoard.mutate({ blueprintId, boardKey: "root", board });
    await save();
    const stops = [];
    for (let round = 0; round < 7; round++) {
      const begin = Date.now();
      await save();
      // Counts stops since `begin`, so the unmeasured first save and earlier rounds don't show up
      // again.
      stops.push(server.longestStops(begin));
    }
    return {
      bare: median(stops.map(({ bare = 0 }) => bare)),
      ours: median(stops.map(({ ours }) => ours)),
    };
  });
}

/**
 * With `more: 5`, a bare time of 2 ms allows 7 ms. With `times: 1.3`, a bare time of 40 ms allows
 * 52 ms. With `atMost`, the bare value is printed but doesn't change the limit.
 */
export const labRows: Row[] = [
  {
    path: `blueprint.list, ${LABS} Labs, nothing new`,
    tool: "stat of the same files",
    unit: "ms",
    aim: { more: 5 },
    measure: listing,
  },
  {
    path: "one change to a Lab with a full history",
    tool: "reading and writing the same file",
    unit: "ms",
    aim: { times: 1.3 },
    measure: saving,
  },
  {
    path: "starting a card in a repository with a Lab",
    tool: "the same without",
    unit: "ms",
    aim: { more: 50 },
    measure: startOfCard,
  },
  {
    path: "longest stop: saving a Lab with a full history",
    tool: "a process without work",
    unit: "ms",
    aim: { atMost: 60 },
    measure: stopWhileSaving,
  },
];
