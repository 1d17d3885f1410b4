/*
 * Gives the Lab tests a running server and a browser page that starts on the Lab screen.
 * `openLabs` comes first, because `openLabScreen` needs the `url` in its result, which can be
 * passed on whole. Both work on the same server, so a Lab that a test adds through the API can
 * then be opened on the page.
 */
import { join } from "node:path";
import type { Page } from "playwright-core";
import { nodeOf } from "../../server/lab/blueprint.fixture.js";
import { apiOf, makeRepo, openPage, openSandbox, type PageOptions, startServer } from "../bench/index.js";

export type Labs = Awaited<ReturnType<typeof openLabs>>;

/** Starts a server, and offers its procedures to the test. */
export async function openLabs({ forFile = false } = {}) {
  const sandbox = openSandbox({ forFile });
  const server = await startServer(sandbox);
  const { url } = server;
  const api = apiOf({ url });
  const repoOf = (name: string) =>
    makeRepo({ sandbox, at: join(sandbox.home, name), files: { "CLAUDE.md": "Be brief." } });

  return {
    ...{ sandbox, server, url, api, blueprint: api.blueprint, repoOf },
    /** Creates a Lab in its own repository, with the frontend "Web" and the database "Orders". */
    async addLab(name: string) {
      const repo = await repoOf(name.toLowerCase());
      const { id: blueprintId } = await api.blueprint.create.mutate({ name, dir: repo });
      const nodes = [
        nodeOf("web", { name: "Web", type: "frontend" }),
        nodeOf("db", { name: "Orders", type: "database", x: 480 }),
      ];
      await api.blueprint.saveBoard.mutate({ blueprintId, boardKey: "root", board: { nodes, edges: [] } });
      return { blueprintId, repo };
    },
  };
}

/** Opens the page on the Lab screen. */
export async function openLabScreen({ url }: { url: string }, options: PageOptions = {}): Promise<Page> {
  const localStorage = [{ name: "voxbury:appMode", value: "lab" }];
  // The origin must be the server's own, since a browser keeps local storage separately for each
  // origin.
  const storageState = { cookies: [], origins: [{ origin: url, localStorage }] };
  // `options` is spread last, so a caller's own `storageState` replaces this one, and the stored
  // mode with it.
  const page = await openPage(`${url}/`, { storageState, ...options });
  await page.getByRole("heading", { name: "Lab", exact: true }).waitFor();
  return page;
}
