import { join } from "node:path";
import { isInProgress } from "../../../common/records/columns.js";
import type { SessionRecord } from "../../../common/records/session.js";
import { entryExists } from "../../lib/file-there.js";
import { assertPlainName } from "../../lib/plain-name.js";
import { RpcError } from "../../lib/rpc-error.js";
import { requireProject } from "../../store/projects/require-project.js";
import { forgetStart, noteStarts } from "../../store/sessions/open-starts.js";
import { assertFolderTrusted } from "../../store/trust/folder-trust.js";
import { getAgentDescriptor } from "../agent/agent-registry.js";
import { nameOfOther } from "../cards/card-owner.js";
import { type Taking, takeCard } from "../cards/take-card.js";
import { whoseWork } from "../cards/whose-work.js";
import type { AgentsContext, SiteHold } from "../context.js";
import { cardWorktreeDir } from "../worktrees/worktrees.js";
import { hasLivingAgent } from "./adopt-session.js";
import { buildAgentCommand } from "./agent-command.js";
import { type AgentRequest, isStart } from "./agent-request.js";
import { addReminder, composeFor, textsFor } from "./agent-texts.js";
import { withCardLock } from "./card-lock.js";
import { assertWorkingFolder, type CardSession, getSessionContext } from "./card-session.js";
import { type Course, chooseCourse } from "./choose-course.js";
import { prepareAccessLines } from "./compose-prompt.js";
import { copyInstructions } from "./context-files/project-instructions.js";
import { continueAgent } from "./continue-agent.js";
import { type EarlierWork, findEarlierWork, prepareConversation } from "./earlier-work.js";
import { launchAgent } from "./launch-agent.js";
import { isOwnWorktree, prepareFolder } from "./prepare-folder.js";
import { prepareWorkspace, removeUnfinishedWorktrees } from "./prepare-workspace.js";
import { type Assignment, findAssignment } from "./primary-stamp.js";
import { fetchTeamKnowledge, matchToScope, syncBrainAtStart, type TeamKnowledge } from "./project-cloud.js";
import { Refusal } from "./refusal.js";
import { reportColumnChange } from "./report-column-change.js";
import { assertAgentIsFree, endAgentForRevision } from "./revision.js";
import { assertCanStart } from "./start-checks.js";

/**
 * Lets an agent work on a card. Every start, resume and restart must use this function. Nothing changes until all
 * checks have passed, and a start that fails later undoes its changes. If the card's agent is already running, keeps it
 * unless the request needs a new one, so two starts at once result in one agent.
 */
export async function bringAgent(
  ctx: AgentsContext,
  request: AgentRequest,
): Promise<Readonly<SessionRecord>> {
  assertPlainName(request.cardId, "card id");
  return withCardLock(request.cardId, async () => {
    const { session, isLiving, isFolderGone } = await openCard(ctx, request);
    const makesWay =
      isLiving && (isFolderGone || request.revision !== undefined || request.kind === "afresh");
    if (makesWay) await assertAgentIsFree(ctx, session, request.revision ? "design" : "card");
    await assertCanStart(ctx, { session, request, isLiving: isLiving && !makesWay });
    const assignment = await findAssignment(ctx, session, isStart(request) ? "starting" : "resuming");
    const site = await ctx.deploys.holdSite(session);
    try {
      if (isLiving && !makesWay) {
        await site?.prepare();
        await continueAgent(ctx, session, request, assignment);
      } else await start(ctx, session, { request, assignment, site });
    } finally {
      site?.release();
    }
    const record = await session.sessions.get(request.cardId);
    if (!record) throw new RpcError("NOT_FOUND", `Session "${request.cardId}" not found`);
    return record;
  });
}

async function openCard(
  ctx: AgentsContext,
  request: AgentRequest,
): Promise<{ session: CardSession; isLiving: boolean; isFolderGone: boolean }> {
  const { slug, cardId, shared } = request;
  const project = await requireProject(ctx, slug);
  const sessions = await ctx.getSessionManager(slug);
  const folder = (await sessions.get(cardId))?.workspacePath;
  // If the user has moved the folder away, the agent has to be replaced, because it would keep working there and its
  // work would never be merged.
  const isFolderGone = Boolean(folder && !(await entryExists(folder)));
  // Start this check before the folder is scanned, because it takes a while. The folder needn't be trusted for that,
  // because the check runs nothing in it.
  const living = hasLivingAgent(ctx, { cardId, sessions });
  living.catch(() => undefined);
  const runsThere = isStart(request) || isFolderGone || request.revision !== undefined || !(await living);
  if (runsThere) {
    await assertWorkingFolder(project, isStart(request) ? "start" : "resume");
    await assertFolderTrusted(project.repoPath, "all", { fresh: !shared });
  }
  const session = await getSessionContext(ctx, slug, project, cardId);
  const card = await session.board.getCard(cardId);
  if (!card) throw new RpcError("NOT_FOUND", `Card "${cardId}" not found`);
  // Check the folder again for the card's agent, because some agents run more of its files than others.
  if (runsThere) await assertFolderTrusted(project.repoPath, getAgentDescriptor(card.agent).trustScope);
  return { session: { ...session, card }, isLiving: await living, isFolderGone };
}

interface Wanted {
  request: AgentRequest;
  assignment: Assignment | null;
  /** Null unless the card deploys to a website. */
  site: SiteHold | null;
}

async function start(
  ctx: AgentsContext,
  session: CardSession,
  { request, assignment, site }: Wanted,
): Promise<void> {
  const earlier = await findEarlierWork(session, { isStart: isStart(request) });
  const course = courseOf(earlier, request) ?? (await askForFreshStart(ctx, session, earlier));
  await ctx.timeAutoLog.pauseEnds(session.slug, session.card);
  const hasWork = course.says !== "nothing" || Boolean(request.words?.trim());
  await withRecordedStart(ctx, session, request, async () => {
    const taking = await takeCard(ctx, session, { assignment, hasWork });
    try {
      await site?.prepare();
      await launch(ctx, session, { request, earlier, course, taking, site });
    } catch (error) {
      await taking.giveBack();
      throw error;
    }
  });
  const { slug, card } = session;
  if (!isStart(request)) return;
  if (!request.shared && hasWork && !isInProgress(card.columnId)) {
    void reportColumnChange(ctx, slug, card, "in-progress");
  }
  matchToScope(ctx, session);
}

/** Records a start while it runs. If this server ends before the start has finished, the next server repeats it. */
async function withRecordedStart(
  ctx: AgentsContext,
  { slug, cardId, card }: CardSession,
  { kind, words, revision }: AgentRequest,
  start: () => Promise<void>,
): Promise<void> {
  const isPlain = (kind === "start" || kind === "afresh") && words === undefined && !revision;
  // Don't record a start with its own text, because the caller still has that text and can send it again.
  if (!isPlain) return start();
  await noteStarts([{ slug, cardId, columnId: card.columnId, kind }]);
  try {
    await start();
  } finally {
    // Keep the record if the server is closing, because the start may have failed for that reason.
    if (!ctx.isClosing) await forgetStart({ slug, cardId });
  }
}

function courseOf({ known }: EarlierWork, { kind, words }: AgentRequest): Course | null {
  // If the caller has sent a text of its own, start a new conversation, because the text replaces the card's prompt.
  if (kind === "afresh" || (kind === "start" && words !== undefined)) return { isNew: true, says: "prompt" };
  return chooseCourse(known, kind);
}

async function askForFreshStart(
  ctx: AgentsContext,
  session: CardSession,
  { known }: EarlierWork,
): Promise<never> {
  const { card } = session;
  const cause = { type: "NO_LOCAL_TRANSCRIPT" };
  const { label, transcript } = getAgentDescriptor(card.agent);
  const question = "Start a fresh session here (primed with synced context)?";
  if (!transcript) {
    throw new Refusal(
      `${label}'s conversation has ended and can't be reopened. Start a new one? It gets the card's prompt again, and ` +
        "the files stay as they are.",
      { cause },
    );
  }
  if (known.conversation === "here") {
    const sentence = "This card's isolation was changed, and its chat refers to the files in the old folder.";
    throw new Refusal(`${sentence} Start a fresh session in the new one?`, { cause });
  }
  const isElsewhere = (await whoseWork(ctx, session, card)).kind === "elsewhere";
  const reason = isElsewhere
    ? "This card's chat lives on another machine."
    : "No earlier chat of this card was found on this machine.";
  throw new Refusal(`${reason} ${question}`, { cause });
}

interface Launching {
  request: AgentRequest;
  earlier: EarlierWork;
  course: Course;
  taking: Taking;
  site: SiteHold | null;
}

async function launch(
  ctx: AgentsContext,
  opened: CardSession,
  { request, earlier, course, taking, site }: Launching,
): Promise<void> {
  const { cardId, card, project } = opened;
  const { revision, shared, words } = request;
  const workspace = await folderFor(ctx, opened, request, earlier);
  const own = [await cardWorktreeDir(cardId), earlier.folder];
  if (card.tools && !(await isOwnWorktree(workspace, own, project.repoPath))) {
    throw new Refusal("A chip run has to start in a worktree of its own.");
  }
  const action = isStart(request) ? (shared ? "start-all" : "start") : "resume";
  await prepareFolder(opened, workspace, `session.${shared ? "startAll" : action}`);
  const session = revision ? await endAgentForRevision(ctx, opened, workspace, revision) : opened;

  const knowledge = course.says === "prompt" ? (shared?.knowledge ?? knowledgeFor(ctx, session)) : null;
  if (isStart(request) && !shared) await syncBrainAtStart(ctx, session, workspace);
  await copyInstructions(session, workspace);
  const conversation = course.isNew
    ? ({ kind: "new" } as const)
    : await prepareConversation(earlier, workspace);
  const [command, access] = await Promise.all([
    buildAgentCommand(ctx, session, workspace, conversation, action),
    course.says === "prompt" ? (shared?.access ?? prepareAccessLines(session.slug)) : null,
  ]);
  const prompts =
    knowledge && access
      ? await composeFor(ctx, session, request, {
          workspace,
          access,
          knowledge: await knowledge,
          emulatorLine: command.emulatorLine,
        })
      : [];
  await assertIsStillOurs(ctx, session, taking);
  // Check again before the card's old agent ends. Preparing the start can take minutes, and the user may have given
  // that agent more to do.
  if (request.kind === "afresh") await assertAgentIsFree(ctx, session, "card");
  await launchAgent(ctx, session, {
    workspace,
    command,
    prompts: textsFor(request, earlier, course, addReminder(request, earlier, course, { site, prompts })),
    isNew: course.isNew,
    hasPrompt: course.says === "prompt",
    takenAs: taking.names,
    ...(!revision && { said: words }),
    origin: action,
  });
}

function knowledgeFor(ctx: AgentsContext, session: CardSession): Promise<TeamKnowledge> {
  const withScope = getAgentDescriptor(session.card.agent).id === "claude";
  return fetchTeamKnowledge(ctx, session, { withScope });
}

/**
 * Returns the folder for the agent. A start prepares it again, because the card's settings may have changed. Otherwise
 * only creates what is missing.
 */
async function folderFor(
  ctx: AgentsContext,
  session: CardSession,
  request: AgentRequest,
  { folder, known }: EarlierWork,
): Promise<string> {
  await removeUnfinishedWorktrees(session, folder);
  const goesOnThere = request.kind === "restart" && known.hasMoved && known.conversation === "here";
  if (goesOnThere && (await entryExists(folder))) return folder;
  if (!isStart(request) && !known.hasMoved && (await isWhole(session, folder))) return folder;
  return prepareWorkspace(ctx, session, request.shared?.fetchBase);
}

async function isWhole({ card, project }: CardSession, folder: string): Promise<boolean> {
  if (card.isolation !== "worktree") return folder === project.repoPath;
  const parts = card.repos?.length ? card.repos : ["."];
  const found = await Promise.all(parts.map((part) => entryExists(join(folder, part, ".git"))));
  return !found.includes(false);
}

/**
 * Throws if a colleague has started the card while we were preparing its folder. If two people start a card at the same
 * time, it belongs to the one whose name was written on it last.
 */
async function assertIsStillOurs(
  ctx: AgentsContext,
  { project, card, board }: CardSession,
  { takenBy }: Taking,
): Promise<void> {
  if (!project.cloudSynced) return;
  const now = await board.getCard(card.id);
  if (!now) throw new RpcError("NOT_FOUND", `Card "${card.id}" not found`);
  const owner = takenBy(now);
  if (!owner) return;
  const name = await nameOfOther(ctx, now, owner);
  throw new Refusal(`${name} has just started this card.`, { reason: `${name} has just started it` });
}
