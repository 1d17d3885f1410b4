/*
 * Checks that polling stays cheap when the data directory is large. The data is written once for
 * the whole file, then queries go through the page's own links to a real HTTP server, while a
 * wrapper around `fetch` adds up the bytes of the responses. The tests share the server, the
 * client and that byte count, so each sets the count to zero before the part it measures.
 */
import { mkdirSync, writeFileSync } from "node:fs";
import { dirname, join } from "node:path";
import { createTRPCUntypedClient } from "@trpc/client";
import { beforeAll, beforeEach, describe, expect, it, vi } from "vitest";
import { defaultColumns } from "../common/records/columns.js";
import { defaultConfig } from "../common/records/default-config.js";
import { createServerContext } from "../server/boot/create-server-context.js";
import { aSession } from "../server/focus/session.fixture.js";
import { blueprintOf, boardOf } from "../server/lab/blueprint.fixture.js";
import { newCard } from "../server/store/board/new-card.js";
import { getBlueprintPath, getFocusSessionPath, getProjectDir } from "../server/store/paths.js";
import { rpcLinks } from "../web-ui/kit/rpc-links.js";
import { filesOpened } from "./bench/files-opened.js";
import { fileSandbox, fillCowork } from "./bench/index.js";
import { type OpenServer, openHttpServer } from "./flows/http-server.fixture.js";

const MANY = 200;
/** The option that the page uses for procedures with large responses. */
const asLarge = { context: { isLarge: true } };
const site = { slug: "site" };
const many = <T>(make: (at: number) => T) => Array.from({ length: MANY }, (_, at) => make(at));
/**
 * Pads the number to twelve digits, so 7 gives `00000000-0000-4000-8000-000000000007`.
 */
const idOf = (at: number) => `00000000-0000-4000-8000-${String(at).padStart(12, "0")}`;

function save(path: string, value: unknown): void {
  mkdirSync(dirname(path), { recursive: true });
  writeFileSync(path, JSON.stringify(value));
}

/** Fills the data directory with what a user has after a year. */
function fillMachine(): void {
  const { dataDir } = fileSandbox();
  const at = "2026-03-10T09:00:00.000Z";
  const folder = getProjectDir("site");
  const cards = many((index) => {
    // Deals the cards out in turn: card0 is in progress, card1 in review, card2 done, card3 in
    // progress again. Of 200 cards, 66 are done, which is below the limit of 100 in the query for
    // that column.
    const columnId = ["in-progress", "review", "done"][index % 3] ?? "";
    const card = {
      title: `Task ${index}`,
      prompt: "Change the page. ".repeat(50),
      columnId,
      baseRef: "main",
    };
    return newCard(`card${index}`, { ...card, isolation: "worktree" });
  });
  save(join(folder, "board.json"), { columns: defaultColumns(), dependencies: [], cards });
  const record = {
    ...{ state: "paused", pid: null, workspacePath: "/w", startedAt: at, updatedAt: at, lastOutputAt: at },
    ...{ exitCode: null, latestActivity: null, checkpoint: null },
  };
  const sessions = cards.map(({ id }) => [id, { ...record, taskId: id }]);
  save(join(folder, "sessions.json"), Object.fromEntries(sessions));
  // The notes and the clips are made from the same texts and differ only in the fields added
  // below.
  const texts = many((index) => ({ id: `t${index}`, text: "Some words. ".repeat(20), createdAt: at }));
  save(join(folder, "notes.json"), { notes: texts.map((note) => ({ ...note, editedAt: null })) });
  save(join(folder, "clips.json"), {
    clips: texts.map((clip) => ({ ...clip, cardId: "card0", cardTitle: "" })),
  });
  for (const id of many(idOf)) {
    save(getFocusSessionPath(id), aSession({ id, name: id }));
    save(getBlueprintPath(id), blueprintOf({ id, boards: { root: boardOf("a b c") } }));
  }
  fillCowork(dataDir, { items: MANY, linked: MANY / 2, plans: 20 });
}

let server: OpenServer;
let client: ReturnType<typeof createTRPCUntypedClient>;
let received = 0;

beforeAll(async () => {
  server = await openHttpServer({ ctx: createServerContext(defaultConfig()) });
  await server.ctx.registry.add("", "Site");
  fillMachine();
  client = createTRPCUntypedClient({ links: rpcLinks(server.url) });
});
beforeEach(() => {
  // Takes the real function before the stub replaces it, otherwise the stub would call itself.
  const { fetch } = globalThis;
  vi.stubGlobal("fetch", async (...request: Parameters<typeof fetch>) => {
    const response = await fetch(...request);
    // A body can be read only once, so the bytes are counted on a clone and the caller gets the
    // response unread.
    received += (await response.clone().arrayBuffer()).byteLength;
    return response;
  });
  // Vitest runs a function returned from `beforeEach` after the test. Without it, the next test
  // would wrap this stub, and each response would be counted twice.
  return () => vi.unstubAllGlobals();
});

describe("a poll of an open window without changes", () => {
  // The third entry names the files that the poll may open, relative to the data directory. If
  // it's left out, the poll may open none there.
  it.each<[procedure: string, input: unknown, opened?: string[]]>([
    ["board.getCards", { ...site, excludeColumns: ["done"] }],
    ["board.getCards", { ...site, columnId: "done", limit: 100 }],
    ["session.list", site],
    ["project.stats", undefined],
    // Reads the configuration to say who the user is at Teamwork.
    ["project.activeSessions", undefined, ["config.json"]],
    ["project.globalInbox", undefined],
    ["focus.list", undefined],
    ["coworker.listItems", undefined],
    ["coworker.listItemStates", undefined],
    ["blueprint.listAll", undefined],
    ["scratch.clips.list", site],
    ["scratch.notes.list", site],
  ])("reads and sends no more as the data grows: %s %j", async (procedure, input, expected = []) => {
    const ask = () => client.query(procedure, input, asLarge);
    received = 0;
    const first = await ask();
    // Proves that the full answer is large. Otherwise the limit of 200 bytes below would also hold
    // for a nearly empty one.
    expect(received).toBeGreaterThan(5_000);
    await ask();

    received = 0;
    let again: unknown;
    const opened = await filesOpened(async () => {
      again = await ask();
    });
    const { dataDir } = fileSandbox();
    // Ignores files outside the data directory. The extra 1 drops the separator, so
    // `/data/config.json` in `/data` becomes `config.json`.
    const own = opened
      .filter((path) => path.startsWith(dataDir))
      .map((path) => path.slice(dataDir.length + 1));
    expect(own).toEqual(expected);
    expect(received).toBeLessThan(200);
    // Must be the very same object, otherwise the page would render it again.
    expect(again).toBe(first);
  });
});

it("receives only the card that has changed", async () => {
  const ask = () => client.query("board.getCards", site, asLarge) as Promise<{ id: string; title: string }[]>;
  const before = await ask();
  // Changes the card on the server directly, so the client can learn of it only through its next
  // query.
  const board = await server.ctx.getBoardManager("site");
  await board.updateCard("card7", { title: "Another one" });
  received = 0;
  const after = await ask();
  expect(received).toBeLessThan(3_000);
  // Compares by identity at the same position: an unchanged card must be the very same object as
  // before, so only the title of the replaced card is left.
  expect(after.flatMap((card, at) => (card === before[at] ? [] : [card.title]))).toEqual(["Another one"]);
});
