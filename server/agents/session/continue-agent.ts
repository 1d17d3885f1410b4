import { join } from "node:path";
import { isTurnOpen } from "../../../common/open-turn.js";
import { BACKLOG_COLUMN } from "../../../common/records/columns.js";
import { entryExists } from "../../lib/file-there.js";
import { log } from "../../lib/log.js";
import { takeCard } from "../cards/take-card.js";
import type { AgentsContext } from "../context.js";
import { tmuxSocket } from "../terminal/tmux.js";
import { attachAgent } from "./adopt-session.js";
import type { AgentRequest } from "./agent-request.js";
import type { CardSession } from "./card-session.js";
import { CONTINUE, owedTexts } from "./earlier-work.js";
import { prepareAwsEmulator } from "./emulator.js";
import { deliverOwedPrompt, deliverPrompts, messageAgent } from "./owed-prompt.js";
import { prepareWorkspace } from "./prepare-workspace.js";
import type { Assignment } from "./primary-stamp.js";
import { assertNothingUnsent } from "./prompt-delivery.js";

/**
 * Continues with the agent that a card already has, because a second one would replace it. The agent gets the user's
 * text. Without one, it's told to continue on a resume. On any other request, a finished agent is left alone unless
 * there is a text that it hasn't received yet.
 */
export async function continueAgent(
  ctx: AgentsContext,
  session: CardSession,
  request: AgentRequest,
  assignment: Assignment | null,
): Promise<void> {
  const { cardId, card, project, sessions } = session;
  const record = await sessions.get(cardId);
  const isOwed = record !== null && owedTexts(record).length > 0;
  const folder = record?.workspacePath;
  // The agent of a card in several repositories works in the folder above their worktrees. So it keeps running if the
  // user moves one of these away, and that worktree has to be created again.
  const areThere = await Promise.all((card.repos ?? []).map((repo) => entryExists(join(folder ?? "", repo))));
  const workspace = folder && !areThere.includes(false) ? folder : await prepareWorkspace(ctx, session);
  if (!record) await sessions.create(cardId, workspace, card.totalTimeMs ?? 0);
  await sessions.setTmuxSocket(cardId, tmuxSocket(cardId));
  const isAttached = ctx.terminalManager.isAlive(cardId);
  if (!isAttached) await attachAgent(ctx, session, workspace);

  const words = request.words?.trim();
  if (words) await assertNothingUnsent(ctx.terminalManager, cardId);
  // Don't tell the agent to continue if it hasn't received its first prompt yet.
  const text = words || (request.kind === "resume" && !(isOwed && record.awaitingFirstTurn) ? CONTINUE : "");
  const hasWork = text !== "" || isOwed || !record || isTurnOpen(record) || card.columnId === BACKLOG_COLUMN;
  const { names } = await takeCard(ctx, session, { assignment, hasWork });
  await sessions.addTakenAs(cardId, names);
  const pid = ctx.terminalManager.getPid(cardId) ?? null;
  await sessions.setState(cardId, hasWork ? "running" : record.state, { pid, workspacePath: workspace });
  if (text) await messageAgent(ctx, session, text);
  // Deliver the texts that the agent hasn't received yet. If the start that launched the agent is still typing them,
  // this waits and then finds nothing left to deliver.
  else void (isAttached ? deliverPrompts(ctx, session) : deliverOwedPrompt(ctx, session));

  log("session.start", `adopted live tmux session for ${cardId}`);
  const enabled = project.awsEmulator === true;
  void prepareAwsEmulator({ enabled, cardId, workspacePath: workspace, spawnEnv: {} });
}
