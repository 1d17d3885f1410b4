import type { AppConfig } from "../../common/records/config.js";
import { defaultConfig } from "../../common/records/default-config.js";
import { TerminalManager } from "../../server/agents/terminal/terminal-manager.js";
import type { OpenedContext } from "../../server/boot/create-server-context.js";
import { createServerContext } from "../../server/boot/create-server-context.js";
import { createServices } from "../../server/boot/services.js";
// Loads the procedures now. Otherwise the server would load them during its first call, and a test would wait until all
// of them are compiled.
import "../../server/http/procedures.js";
import { type HttpServer, type HttpServerOptions, startHttpServer } from "../../server/http/http-server.js";
import { CoworkerProjectStore } from "../../server/store/cowork/coworker-project-store.js";
import { CoworkerStore } from "../../server/store/cowork/coworker-store.js";
import { getDataDir } from "../../server/store/paths.js";
import { fileSandbox } from "../bench/index.js";

export interface OpenServer extends HttpServer {
  ctx: OpenedContext;
  port: number;
  url: string;
}

/** Starts only the HTTP server, in the test's own process and sandbox. Runs no other steps of the boot, and no jobs. */
export async function openHttpServer(
  options: Partial<HttpServerOptions> & { config?: AppConfig; ctx?: OpenedContext } = {},
): Promise<OpenServer> {
  const ctx = options.ctx ?? contextFor(options.config ?? defaultConfig());
  const server = startHttpServer({ port: 0, ...options, ctx });
  fileSandbox().onClose(server.close);
  await server.ready;
  return { ...server, ctx, port: ctx.port, url: `http://127.0.0.1:${ctx.port}` };
}

export function contextFor(config: AppConfig): OpenedContext {
  const terminalManager = new TerminalManager();
  fileSandbox().onClose(() => terminalManager.killAll());
  const ctx: OpenedContext = {
    ...createServerContext(config),
    ...createServices(config, () => ctx),
    terminalManager,
    port: 0,
    getCoworkerStore: async () => new CoworkerStore(getDataDir()),
    getCoworkerProjectStore: async () => new CoworkerProjectStore(getDataDir()),
  };
  return ctx;
}
