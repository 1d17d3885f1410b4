import { fetchRequestHandler } from "@trpc/server/adapters/fetch";
import { onTestFinished, vi } from "vitest";
import type { BlueprintBoard } from "../../../common/records/blueprint.js";
import { defaultConfig } from "../../../common/records/default-config.js";
import { nodeOf } from "../../../server/lab/blueprint.fixture.js";
import type { LabContext } from "../../../server/lab/context.js";
import { blueprintRouter } from "../../../server/lab/routers.js";
import { BlueprintStore } from "../../../server/lab/store/blueprint-store.js";
import { createProcedureKit } from "../../../server/lib/procedure-kit.js";
import { FolderStore } from "../../../server/store/projects/folder-store.js";
import { ProjectRegistry } from "../../../server/store/projects/project-registry.js";
import { openSandbox } from "../../../test/bench/index.js";
import { subscribeToasts } from "../../kit/toast-store.js";
import { OpenBlueprint } from "./open-blueprint.js";

const kit = createProcedureKit<LabContext>();
const router = kit.router({ blueprint: blueprintRouter });

function contextOf(store: BlueprintStore): LabContext {
  const none = () => Promise.reject(new Error("This server has only Labs."));
  return {
    registry: new ProjectRegistry(async () => undefined),
    folderStore: new FolderStore(),
    config: defaultConfig(),
    getCloudConfig: () => null,
    getBoardManager: none,
    getSessionManager: none,
    evictBoardManager: none,
    getBlueprintStore: async () => store,
  };
}

/**
 * What happens to the page's calls. "lost" means that the server handles the call, but its response never reaches the
 * page.
 */
type Way = "open" | "lost" | "down";

/** Runs the server's real procedures with one Lab, behind a connection that a test can interrupt. */
export async function serveLab() {
  const { home } = openSandbox({ apply: true });
  const store = new BlueprintStore();
  const context = contextOf(store);
  const api = kit.createCaller(blueprintRouter)(context);
  const { id } = await api.create({ name: "Shop", dir: home });
  const line = {
    way: (_procedures: string): Way => "open",
    calls: [] as string[],
    /** `leave` runs before a call reaches the server, `arrive` before its response reaches the page. */
    leave: async () => {},
    arrive: async () => {},
  };
  vi.stubGlobal("fetch", async (address: string, { signal: _, ...init }: RequestInit) => {
    const { pathname, href } = new URL(address, "http://page.test");
    const names = pathname.replace("/trpc/", "").replaceAll("blueprint.", "");
    const way = line.way(names);
    if (way === "down") throw new TypeError("Failed to fetch");
    await line.leave();
    const req = new Request(href, init);
    const options = { endpoint: "/trpc", req, router, createContext: () => context };
    const answer = await fetchRequestHandler({ ...options, allowMethodOverride: true });
    // The response is streamed, so the calls are only finished when it has ended.
    const body = await answer.text();
    line.calls.push(...names.split(","));
    if (way === "lost") throw new TypeError("Failed to fetch");
    await line.arrive();
    return new Response(body, answer);
  });
  onTestFinished(() => void vi.unstubAllGlobals());

  /** Opens a window that has just read the Lab. */
  const openWindow = async () => {
    const blueprint = new OpenBlueprint(id);
    blueprint.take(await api.get({ blueprintId: id }));
    return blueprint;
  };
  const stored = async (key = "root") => (await api.get({ blueprintId: id })).boards[key];
  return { id, api, store, line, openWindow, stored };
}

/** Creates a board from the ids of its nodes and their x positions: `boardAt({ a: 16 })`. */
export function boardAt(positions: Record<string, number>): BlueprintBoard {
  return { nodes: Object.entries(positions).map(([id, x]) => nodeOf(id, { x })), edges: [] };
}

export function positionsOn(board: BlueprintBoard | undefined): Record<string, number> {
  return Object.fromEntries((board?.nodes ?? []).map(({ id, x }) => [id, x]));
}

/** Collects the notices that the user gets from now on. */
export function listenToToasts(): string[] {
  const texts: string[] = [];
  let last: number | null = null;
  const end = subscribeToasts((toasts) => {
    for (const { id, message } of toasts) if (last !== null && id > last) texts.push(message);
    last = Math.max(last ?? 0, ...toasts.map(({ id }) => id));
  });
  onTestFinished(end);
  return texts;
}
