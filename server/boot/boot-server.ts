import { join } from "node:path";
import type { AppConfig } from "../../common/records/config.js";
import { defaultConfig } from "../../common/records/default-config.js";
import type { ServerContext } from "../api/context.js";
import { allowRuns } from "../cloud/brain-load/runs.js";
import { startHttpServer } from "../http/http-server.js";
import { setGoogleOAuthClient } from "../integrations/mail/google-client.js";
import { assertPort } from "../lib/assert-port.js";
import { isPortFree } from "../lib/is-port-free.js";
import { errorMessage, log, logToStandardOutput, logWarning } from "../lib/log.js";
import { once } from "../lib/once.js";
import { getPkgVersion, realRoot } from "../lib/program.js";
import { startEmbeddedStudio, stopEmbeddedStudio } from "../sites/studio/embedded-studio.js";
import { createServerContext } from "./create-server-context.js";
import { backfillCloudProjects } from "./jobs/cloud-projects.js";
import { listeningJobs } from "./listening-jobs.js";
import {
  acquireServerOwnership,
  assertNotOwned,
  releaseServerOwnership,
  waitForClosingServer,
} from "./ownership.js";
import { prepareRuntime } from "./runtime.js";
import { OLD_SERVER_LIMIT_MS, type ShutDownTimings, shutDown } from "./shut-down.js";
import { startUpJobs } from "./start-up-jobs.js";
import { resolveWebUiDir } from "./web-ui-dir.js";

export interface BootOptions {
  /** The result of `prepareRuntime`, if the caller has already called it. */
  config?: AppConfig;
  /** Defaults to the configured port. */
  port?: number;
  timings?: ShutDownTimings;
}

export interface BootedServer {
  ctx: ServerContext;
  config: AppConfig;
  port: number;
  url: string;
  /** Stops the server at once, without recording which agents are running. */
  close(): Promise<void>;
  /** Records which agents are running, so that the next server can continue with them, then stops the server. */
  shutdown(): Promise<void>;
}

/** Starts the server. Throws if another server is using the data directory, or if the port is invalid or in use. */
export async function bootServer(options: BootOptions = {}): Promise<BootedServer> {
  logToStandardOutput();
  const config = options.config ?? (await prepareRuntime());
  const port = assertPort(options.port ?? config.port ?? defaultConfig().port);
  const version = getPkgVersion();

  await waitForClosingServer(OLD_SERVER_LIMIT_MS);
  // If another server owns the data directory, refuse before anything is changed.
  await assertNotOwned();
  if (await isPortFree(port)) await backfillCloudProjects(config);
  setGoogleOAuthClient(config.googleOAuthClientId, config.googleOAuthClientSecret);

  allowRuns();
  const ctx: ServerContext = createServerContext(config);
  const ownership = await acquireServerOwnership(port, version);
  await reattachFocusSessions(ctx);
  // Serve the page of the running version, because an update may install a newer page, which needs a newer server.
  const webUiDir = resolveWebUiDir(join(realRoot(), "dist"));
  const jobs = [...startUpJobs(ctx), ...listeningJobs(ctx)];
  const http = startHttpServer({ ctx, port, version, webUiDir, jobs });
  try {
    await http.ready;
  } catch (error) {
    await ownership.release();
    await http.close();
    await releaseServerOwnership();
    throw error;
  }
  await ownership.release();
  void startEmbeddedStudio(config);

  const close = once(async () => {
    await stopEmbeddedStudio();
    await http.close();
    await releaseServerOwnership();
  });
  const shutdown = once(() => shutDown({ ctx, http, close }, options.timings));
  return { ctx, config, port, url: `http://127.0.0.1:${port}`, close, shutdown };
}

async function reattachFocusSessions(ctx: ServerContext): Promise<void> {
  try {
    const reattached = await (await ctx.getFocusManager()).reattach();
    if (reattached.length > 0) {
      log("focus", `reattached ${reattached.length} Claude session(s) from tmux`);
    }
  } catch (error) {
    logWarning("focus", `reattach failed: ${errorMessage(error)}`);
  }
}
