/*
 * Checks which board, session store and cloud address a server context hands out, and when it
 * keeps or replaces them. Each test builds its own context on a sandbox opened just before it, so
 * a board or session kept in one context can't reach the next test. Projects are added through the
 * context's own registry, and the token comes from the environment, which is read again after the
 * context was created.
 */
import { beforeEach, describe, expect, it, vi } from "vitest";
import type { AppConfig } from "../../common/records/config.js";
import { defaultConfig } from "../../common/records/default-config.js";
import { openSandbox } from "../../test/bench/index.js";
import { BoardManager } from "../store/board/board-manager.js";
import { CloudBoardClient } from "../store/board/cloud-board-client.js";
import { createServerContext } from "./create-server-context.js";

const WORKERS_URL = "https://cloud.example.test";

beforeEach(() => {
  openSandbox({ apply: true });
});

function withCloud(): AppConfig {
  return { ...defaultConfig(), cloud: { enabled: true, workersUrl: WORKERS_URL, mcpTransport: "http" } };
}

describe("getBoardManager", () => {
  it("returns one store per project, however many ask at once", async () => {
    const context = createServerContext(defaultConfig());
    await context.registry.add("", "Site");
    // All three calls start before one of them finishes. Each finds no board in the map and waits
    // for the registry. The first to continue stores its promise, and the others then find that
    // one. The method is passed without its object, which works because it doesn't use `this`.
    const [first, ...others] = await Promise.all(["site", "site", "site"].map(context.getBoardManager));
    expect(first).toBeInstanceOf(BoardManager);
    for (const other of others) expect(other).toBe(first);
  });

  it("returns an empty read-only board for an unknown project, until the project exists", async () => {
    const context = createServerContext(defaultConfig());
    // The context opens this board but wraps it and doesn't store it in its map. So the same
    // context can return the full board once the project is added, without an eviction.
    const board = await context.getBoardManager("site");
    expect(board.slug).toBe("site");
    expect(await board.getCards()).toEqual([]);
    expect(await board.hasUnmetDependencies("1")).toBe(false);
    await expect(board.moveCard("1", "done")).rejects.toMatchObject({
      code: "NOT_FOUND",
      message: `No project "site" on this machine.`,
    });

    await context.registry.add("", "Site");
    const columns = await (await context.getBoardManager("site")).getColumns();
    expect(columns).toHaveLength(4);
  });

  it("keeps the opened board until evictBoardManager is called", async () => {
    vi.stubEnv("VOXBURY_API_TOKEN", "token");
    const context = createServerContext(withCloud());
    await context.registry.add("", "Site");
    const local = await context.getBoardManager("site");
    await context.registry.updateMeta("site", { cloudSynced: true });
    // The record now says that the project is in the cloud, but a board in the map isn't opened
    // again. Eviction deletes the entry, so the next call opens a board according to the new
    // record.
    expect(await context.getBoardManager("site")).toBe(local);
    await context.evictBoardManager("site");
    expect(await context.getBoardManager("site")).toBeInstanceOf(CloudBoardClient);
  });

  it("returns the cloud's board right after signing in", async () => {
    const context = createServerContext(withCloud());
    await context.registry.add("", "Site");
    await context.registry.updateMeta("site", { cloudSynced: true });
    // This board reports that it is signed out, so `keepBoard` removes it from the map as soon as
    // it is open. That is why the call after signing in needs no eviction.
    const signedOut = await context.getBoardManager("site");
    await expect(signedOut.getCards()).rejects.toThrow("Voxbury needs a token.");
    vi.stubEnv("VOXBURY_API_TOKEN", "token");
    expect(await context.getBoardManager("site")).toBeInstanceOf(CloudBoardClient);
  });
});

it("returns one session store per project", async () => {
  const context = createServerContext(defaultConfig());
  // The second call finds the manager that the first one stored, because nothing is awaited
  // between looking in the map and storing. The project needn't be registered.
  const [one, other] = await Promise.all([
    context.getSessionManager("site"),
    context.getSessionManager("site"),
  ]);
  expect(other).toBe(one);
});

it.each([
  ["a token", "token", { workersUrl: WORKERS_URL, apiToken: "token" }],
  ["a blank token", " ", null],
])("returns the cloud's address with %s: %s", (_, token, expected) => {
  // A token of blanks counts as none, so the result is null and not an address with a useless
  // token.
  vi.stubEnv("VOXBURY_API_TOKEN", token);
  expect(createServerContext(withCloud()).getCloudConfig()).toEqual(expected);
});
