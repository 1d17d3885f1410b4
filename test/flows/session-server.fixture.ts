/*
 * Prepares the runtime, reattaches the agents that are still alive in tmux, and only then opens
 * the port, so no procedure is answered before the survivors are known. Reattaching and answering
 * share one context.
 */
import { createHTTPServer } from "@trpc/server/adapters/standalone";
import { attachAgent, deliverOwedPrompt } from "../../server/agents/session/adopt-session.js";
import { sessionPlace } from "../../server/agents/session/card-session.js";
import { tmuxHasSession } from "../../server/agents/terminal/tmux.js";
import { appRouter } from "../../server/api/app-router.js";
import type { ServerContext } from "../../server/api/context.js";
import { createServerContext } from "../../server/boot/create-server-context.js";
import { prepareRuntime } from "../../server/boot/runtime.js";

/** As much of the server as sessions need: it finds the agents that lived on, and answers procedures. */
const ctx = createServerContext(await prepareRuntime());
await attachSurvivors(ctx);
const server = createHTTPServer({ router: appRouter, createContext: () => ctx });
// Port 0 lets the system choose a free port. The real number is known only in this callback, which
// stores it in the context and prints it.
server.listen(0, "127.0.0.1", () => {
  const address = server.address();
  ctx.port = typeof address === "object" && address ? address.port : 0;
  console.log(`listening on ${ctx.port}`);
});

async function attachSurvivors(ctx: ServerContext): Promise<void> {
  for (const { slug, ...project } of await ctx.registry.listWithSlugs()) {
    for (const record of Object.values(await (await ctx.getSessionManager(slug)).list())) {
      // Skips sessions without a tmux socket and those in any other state, before tmux is asked at
      // all.
      if (!record.tmuxSocket || !["running", "review", "paused"].includes(record.state)) continue;
      if (!(await tmuxHasSession(record.tmuxSocket))) continue;
      const place = await sessionPlace(ctx, slug, project, record.taskId);
      await attachAgent(ctx, place, record.workspacePath);
      // Isn't awaited, so a slow delivery doesn't hold up the other sessions or the start of the
      // server.
      void deliverOwedPrompt(ctx, place);
    }
  }
}
