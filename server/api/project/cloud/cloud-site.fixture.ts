/*
 * Opens a test server whose config points at a fake team cloud, and returns it with a caller for
 * the project router. The sandbox and the cloud are opened first, since the config needs the
 * cloud's URL.
 */
import { vi } from "vitest";
import { defaultConfig } from "../../../../common/records/default-config.js";
import { openSandbox, openTeamCloud, type Sandbox, type TeamCloud } from "../../../../test/bench/index.js";
import type { OpenedContext } from "../../../boot/create-server-context.js";
import { createServerContext } from "../../../boot/create-server-context.js";
import { projectRouter } from "../router.js";

export type ProjectCaller = ReturnType<typeof projectRouter.createCaller>;

/** Opens a server that is connected to a team cloud, for tests. */
export async function openCloudSite(): Promise<{
  sandbox: Sandbox;
  cloud: TeamCloud;
  ctx: OpenedContext;
  project: ProjectCaller;
}> {
  const sandbox = openSandbox({ apply: true });
  const cloud = await openTeamCloud();
  cloud.handle("POST /api/projects", ({ body }) => {
    // `Object` turns a null body into an empty object, so `Reflect.get` doesn't throw. A slug that
    // the cloud already holds gets a 422.
    const isTaken = cloud.projects.has(String(Reflect.get(Object(body), "slug")));
    return isTaken ? { status: 422, json: { error: "Project already exists" } } : undefined;
  });
  vi.stubEnv("VOXBURY_API_TOKEN", cloud.token);
  // The address ends in a slash, so tests also cover joining it with paths.
  const ctx = createServerContext({
    ...defaultConfig(),
    cloud: { enabled: true, workersUrl: `${cloud.url}/`, mcpTransport: "http" },
  });
  return { sandbox, cloud, ctx, project: projectRouter.createCaller(ctx) };
}
