import { isInProgress } from "../../../common/records/columns.js";
import type { SessionRecord } from "../../../common/records/session.js";
import { assertPlainName } from "../../lib/plain-name.js";
import { RpcError } from "../../lib/rpc-error.js";
import { getDesignDnaRepoDir } from "../../store/paths.js";
import { requireProjectWithSlug } from "../../store/projects/require-project.js";
import { assertFolderTrusted } from "../../store/trust/folder-trust.js";
import { getAgentDescriptor } from "../agent/agent-registry.js";
import { assertNoFocusSession } from "../cards/focus-check.js";
import type { AgentsContext } from "../context.js";
import { adoptSession, hasLivingAgent } from "./adopt-session.js";
import { buildAgentCommand } from "./agent-command.js";
import { findAgentProblem } from "./agent-problem.js";
import { withCard } from "./card-queue.js";
import { assertWorkingFolder, type CardSession, sessionPlace, slugOf } from "./card-session.js";
import { composePrompts, prepareAccessLines } from "./compose-prompt.js";
import { designToRevise } from "./feedback-on-design.js";
import { launchAgent } from "./launch-agent.js";
import { reportColumnChange } from "./move-card.js";
import { prepareFolder } from "./prepare-folder.js";
import { prepareWorkspace } from "./prepare-workspace.js";
import { stampPrimary } from "./primary-stamp.js";
import { fetchTeamKnowledge, matchToScope, syncBrainAtStart } from "./project-cloud.js";
import { assertAgentIsFree, makeWayForRevision, type Revision } from "./revision.js";
import { prepareRevision } from "./session-procedures.js";

export interface StartInput {
  /** A project's slug or id. */
  slug: string;
  cardId: string;
  /** Takes the place of the card's prompt. */
  promptOverride?: string;
  /** The prompt holds the words of clients. */
  revision?: Revision;
}

/**
 * Brings a card's agent to work. An agent that the card has already is taken over instead, as it is: two starts at
 * one moment make one agent. Only for a revision a new one takes its place, once it has nothing to do.
 */
export async function startSession(ctx: AgentsContext, input: StartInput): Promise<Readonly<SessionRecord>> {
  assertPlainName(input.cardId, "card id");
  const revision = input.revision ? null : await revisionOf(ctx, input);
  if (revision) return startSession(ctx, revision);
  return withCard(input.cardId, async () => {
    const { session, hasAgent } = await openCard(ctx, input);
    if (input.revision) await assertAgentIsFree(ctx, session);
    await assertMayStart(ctx, session);
    await stampPrimary(ctx, session);
    const adopted = !input.revision && (await hasAgent) ? await adoptSession(ctx, session) : null;
    return adopted ?? start(ctx, session, input);
  });
}

/** What a client's comment on a design has started: an agent on the design's own card. */
async function revisionOf(ctx: AgentsContext, { slug, cardId }: StartInput): Promise<StartInput | null> {
  const project = await ctx.registry.get(slug);
  if (project?.repoPath !== getDesignDnaRepoDir()) return null;
  const card = await (await ctx.getBoardManager(await slugOf(ctx, slug))).getCard(cardId);
  if (!card || !designToRevise(project, card)) return null;
  const { designCardId, revisionPrompt, threadIds } = await prepareRevision(ctx, {
    slug,
    feedbackCardId: cardId,
  });
  return { slug, cardId: designCardId, promptOverride: revisionPrompt, revision: { threadIds } };
}

interface OpenedCard {
  session: CardSession;
  /** Whether an agent of the card is at work. */
  hasAgent: Promise<boolean>;
}

async function openCard(ctx: AgentsContext, { slug: name, cardId }: StartInput): Promise<OpenedCard> {
  const { slug, project } = await requireProjectWithSlug(ctx, name);
  await assertWorkingFolder(project, "start");
  // Asked while the folder is scanned: it runs nothing there, and looks through all processes of the machine.
  const hasAgent = ctx.getSessionManager(slug).then((sessions) => hasLivingAgent(ctx, { cardId, sessions }));
  hasAgent.catch(() => undefined);
  await assertFolderTrusted(project.repoPath, "all", { fresh: true });
  const place = await sessionPlace(ctx, slug, project, cardId);
  const card = await place.board.getCard(cardId);
  if (!card) throw new RpcError("NOT_FOUND", `Card "${cardId}" not found`);
  // Some agents run more of a folder than others. Until here nobody knew which one it is.
  await assertFolderTrusted(project.repoPath, getAgentDescriptor(card.agent).trustScope);
  return { session: { ...place, card }, hasAgent };
}

async function assertMayStart(ctx: AgentsContext, { card, cardId, board }: CardSession): Promise<void> {
  const problem = await findAgentProblem(card);
  if (problem) throw new RpcError("PRECONDITION_FAILED", problem.refusal);
  await assertNoFocusSession(ctx, cardId);
  if (await board.hasUnmetDependencies(cardId)) {
    throw new RpcError("PRECONDITION_FAILED", `Card "${cardId}" has unmet dependencies`);
  }
}

async function start(
  ctx: AgentsContext,
  opened: CardSession,
  { promptOverride, revision }: StartInput,
): Promise<Readonly<SessionRecord>> {
  const workspace = await prepareWorkspace(ctx, opened);
  await prepareFolder(opened, workspace, "session.start");
  const session = revision ? await makeWayForRevision(ctx, opened, workspace, revision) : opened;
  const { slug, cardId, card, sessions } = session;
  const record = await sessions.create(cardId, workspace, card.totalTimeMs ?? 0);

  const withScope = getAgentDescriptor(card.agent).id === "claude";
  const knowledge = fetchTeamKnowledge(ctx, session, { withScope });
  await syncBrainAtStart(ctx, session, workspace);
  const [command, access] = await Promise.all([
    buildAgentCommand(ctx, session, workspace, { kind: "new" }, "start"),
    prepareAccessLines(slug),
  ]);
  const prompts = await composePrompts(ctx, session, {
    workspace,
    access,
    knowledge: await knowledge,
    emulatorLine: command.emulatorLine,
    override: promptOverride,
    ...(revision && { isRevision: true }),
  });
  const isThere = await launchAgent(ctx, session, {
    workspace,
    command,
    prompts,
    ...(!revision && { said: promptOverride }),
    origin: "start",
  });
  if (isThere && !isInProgress(card.columnId)) void reportColumnChange(ctx, slug, card, "in-progress");
  matchToScope(ctx, session);
  return record;
}
