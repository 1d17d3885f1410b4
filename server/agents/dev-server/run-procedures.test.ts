import { expect, it, vi } from "vitest";
import { defaultConfig } from "../../../common/records/default-config.js";
import { openSandbox } from "../../../test/bench/index.js";
import { createServerContext } from "../../boot/create-server-context.js";
import { createProcedureKit } from "../../lib/procedure-kit.js";
import type { AgentsContext } from "../context.js";
import { projectRuns } from "./dev-server-runs.js";
import { runProcedures } from "./run-procedures.js";
import { newRunState } from "./run-state.js";

it("finds a project's run by its slug, no matter how the caller identifies the project", async () => {
  const sandbox = openSandbox({ apply: true });
  const { router, createCaller } = createProcedureKit<AgentsContext>();
  const ctx = createServerContext(defaultConfig());
  const call = createCaller(router(runProcedures))(ctx);
  const { id } = await ctx.registry.add(sandbox.home, "Shop");
  await ctx.registry.add("", "Browsed");
  const state = newRunState("shop", "main");
  const start = vi.spyOn(projectRuns, "start").mockResolvedValue(state);
  const get = vi.spyOn(projectRuns, "get").mockReturnValue(state);

  expect(await call.runStart({ slug: id, branch: "main" })).toEqual(state);
  expect(start).toHaveBeenCalledWith({ projectId: "shop", repoPath: sandbox.home, branch: "main" });
  await call.runStatus({ slug: id });
  expect(get).toHaveBeenCalledWith("shop");
  expect(await call.runStop({ slug: "unknown" })).toBeNull();
  await expect(call.runStart({ slug: "unknown", branch: "main" })).rejects.toMatchObject({
    code: "NOT_FOUND",
  });
  await expect(call.runStart({ slug: "browsed", branch: "main" })).rejects.toThrow("nothing to run");
  vi.restoreAllMocks();
});
