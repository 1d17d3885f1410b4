import { vi } from "vitest";
import { defaultConfig } from "../../../common/records/default-config.js";
import type { TimeDestination } from "../../../common/time/trackers.js";
import {
  type ClockifyService,
  type MarrowbyService,
  openClockify,
  openMarrowby,
  openSandbox,
  openTeamwork,
  TEAMWORK_PROJECT,
  type TeamworkService,
} from "../../../test/bench/index.js";
import { createAppCaller } from "../../api/app-router.js";
import { createServerContext, type OpenedContext } from "../../boot/create-server-context.js";
import type { BoardStore } from "../../store/board/board-store.js";
import { loadConfig, updateConfig } from "../../store/config.js";

export interface Trackers {
  marrowby: MarrowbyService;
  teamwork: TeamworkService;
  clockify: ClockifyService;
}

/** Starts all time trackers for a test. No project uses them yet. */
export async function openTrackers(): Promise<Trackers> {
  openSandbox({ apply: true });
  // Hide the server's errors, because tests make trackers refuse requests or stay silent.
  vi.spyOn(console, "error").mockImplementation(() => undefined);
  const [marrowby, teamwork, clockify] = await Promise.all([openMarrowby(), openTeamwork(), openClockify()]);
  vi.stubEnv("PLENARA_CLOCKIFY_API_URL", clockify.url);
  return { marrowby, teamwork, clockify };
}

export interface ShopServer {
  ctx: OpenedContext;
  app: ReturnType<typeof createAppCaller>;
}

/** Starts a server. Another call starts the next server with the data that the last one left. */
export async function openServer(): Promise<ShopServer> {
  const ctx = createServerContext(await loadConfig());
  return { ctx, app: createAppCaller(ctx) };
}

interface ShopOptions {
  connected?: readonly TimeDestination[];
  /** Whether time is logged automatically. */
  isOn?: boolean;
  settings?: object;
  /** Further fields for the projects' records. */
  project?: object;
  names?: readonly string[];
}

/** Starts a server with the project "Shop", whose hours go to the connected trackers. */
export async function openShop(
  { marrowby, teamwork }: Trackers,
  { connected = ["teamwork"], isOn = true, settings, project, names = ["Shop"] }: ShopOptions = {},
): Promise<ShopServer & { board: BoardStore }> {
  const keys: Record<TimeDestination, object> = {
    marrowby: { marrowbyBaseUrl: marrowby.url, marrowbyApiToken: "ticket-token" },
    teamwork: { teamworkSiteUrl: teamwork.url, teamworkApiKey: "ada-key" },
    clockify: { clockifyApiKey: "clock-key" },
  };
  await updateConfig((config) => {
    const trackers = connected.map((tracker) => keys[tracker]);
    Object.assign(config, defaultConfig(), { timeAutoLog: { shop: isOn } }, ...trackers, settings);
  });
  const server = await openServer();
  const teamworkProjectId = connected.includes("teamwork") ? TEAMWORK_PROJECT : undefined;
  for (const name of names) {
    await server.ctx.registry.add("", name);
    await server.ctx.registry.updateMeta(name.toLowerCase(), { teamworkProjectId, ...project });
  }
  return { ...server, board: await server.ctx.getBoardManager("shop") };
}
