import { counted } from "../../../common/counted.js";
import { linkedCard } from "../../../common/cowork/linked-card.js";
import { removeTaskMcpConfig } from "../../agents/agent/task-mcp-config.js";
import { projectRuns } from "../../agents/dev-server/dev-server-runs.js";
import { logFailure } from "../../lib/log.js";
import { RpcError } from "../../lib/rpc-error.js";
import { isOwnRepo } from "../../store/cowork/cowork-cards.js";
import { unknownProject } from "../../store/projects/require-project.js";
import { mapInParallel } from "../../store/trust/map-in-parallel.js";
import type { ServerContext } from "../context.js";

type Context = Pick<
  ServerContext,
  "registry" | "terminalManager" | "getSessionManager" | "evictBoardManager" | "getCoworkerStore"
>;

const TERMINALS_AT_ONCE = 8;

/** Removes a project and its data from this machine. Its repository stays. */
export async function removeProject(ctx: Context, { slug }: { slug: string }) {
  const { registry } = ctx;
  // Check the slugs in use, because they include projects whose metadata can't be read. Users must be able to remove
  // those, too.
  if (!registry.slugsInUse().includes(slug)) throw unknownProject(slug);
  const project = await registry.get(slug);
  if (project && isOwnRepo(project.repoPath)) await assertNothingInCowork(ctx, project.name, slug);
  // End the agents first, otherwise they would keep working without their project.
  await Promise.all([endAgents(ctx, slug), projectRuns.stop(slug)]);
  await registry.remove(slug);
  await ctx.evictBoardManager(slug);
  return { ok: true } as const;
}

/**
 * Throws if the project's cards contain conversations or results from Cowork. Users may not know that, because they
 * didn't create these cards.
 */
async function assertNothingInCowork(ctx: Context, name: string, slug: string): Promise<void> {
  const items = await (await ctx.getCoworkerStore()).readAll();
  const count = items.filter(({ links }) => linkedCard(links)?.slug === slug).length;
  if (count === 0) return;
  const work = counted(count, "piece of work", "pieces of work");
  throw new RpcError(
    "CONFLICT",
    `"${name}" holds ${work} of Cowork, archived ones included. Removing it would take them away.`,
  );
}

/** Ends all agents of the project, including those that a command or an earlier server has started. */
async function endAgents(ctx: Context, slug: string): Promise<void> {
  const { terminalManager } = ctx;
  const cards = (await startedCards(ctx, slug)).filter(
    ({ cardId, isCompleted }) => !isCompleted || terminalManager.isAlive(cardId),
  );
  await mapInParallel(cards, TERMINALS_AT_ONCE, async ({ cardId }) => {
    await terminalManager.killSession(cardId);
    await terminalManager.cleanBufferFromDisk(cardId);
    await removeTaskMcpConfig(cardId);
  });
}

async function startedCards(
  { registry, getSessionManager }: Context,
  slug: string,
): Promise<{ cardId: string; isCompleted: boolean }[]> {
  try {
    const sessions = Object.values(await (await getSessionManager(slug)).list());
    return sessions.map(({ taskId, state }) => ({ cardId: taskId, isCompleted: state === "completed" }));
  } catch (error) {
    logFailure("project", `The sessions of ${slug} can't be read; ending those of all its cards`, error);
    const cards = (await registry.getBoard(slug))?.cards ?? [];
    return cards.map(({ id }) => ({ cardId: id, isCompleted: false }));
  }
}
