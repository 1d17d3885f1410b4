/*
 * Runs the claude command from the first check to the exit code. The terminal is checked and the
 * arguments are parsed before the project is resolved and the server is started, so bad input
 * costs no server start. The results are then bundled in a `Visit` that the later steps read: the
 * project state leads to a card or null, the card to a plan, and the plan to a session that this
 * terminal attaches to. Steps report failure by throwing, and `explain` turns the error into the
 * logged text.
 */
import { compareVersions } from "../../server/agents/agent/versions.js";
import { tmuxSocket } from "../../server/agents/terminal/tmux.js";
import type { ListedCard } from "../../server/api/board/card-view.js";
import { errorMessage } from "../../server/lib/log.js";
import { ServerRpcError } from "../../server/lib/loopback-rpc.js";
import { RpcError } from "../../server/lib/rpc-error.js";
import { type ClaudeRequest, parseClaudeArgs } from "./arguments.js";
import { assertSameRepos, findOpenCardByName } from "./card.js";
import { ClaudeCommandError } from "./command-error.js";
import { leaveSession } from "./leave.js";
import { type OpenedSession, openSession } from "./open-session.js";
import { planClaudeSession, type SessionPlan } from "./plan.js";
import { type ResolvedProject, resolveClaudeProject } from "./project.js";
import type { RunDeps } from "./run-deps.js";
import { type ProjectState, readProject, type Visit } from "./visit.js";

/** Opens a card's agent in this terminal. Returns the exit code. */
export async function runClaudeCommand(args: readonly string[], deps: RunDeps): Promise<number> {
  try {
    await assertTerminal(deps);
    const request = parseClaudeArgs(args);
    const project = await findProject(request, deps);
    const ready = await deps.ensureServer();
    warnOfOldServer(ready.version, deps);
    const visit: Visit = { deps, request, project, ready, server: deps.serverClient(ready.port) };

    const state = await readProject(visit);
    const plan = await makePlan(visit, state, await findCard(visit, state));
    const session = await openSession(visit, state, plan);
    // `isOpen` has already logged the reason, so no second message is needed.
    if (!(await isOpen(session, deps))) return 1;
    await announce(session, visit);
    const tmuxCode = await deps.attach(session.card.id, ready.port);
    // The `await` keeps a rejection inside this `try`. A bare return would let it pass the `catch`
    // and reach the caller unexplained.
    return await leaveSession(visit, session.card.id, tmuxCode);
  } catch (error) {
    deps.log(explain(error));
    return 1;
  }
}

async function assertTerminal({ isTTY, tmuxAvailable }: RunDeps): Promise<void> {
  if (!isTTY) {
    throw new ClaudeCommandError(
      "plenara claude needs an interactive terminal: it attaches the session to this one.",
    );
  }
  if (!(await tmuxAvailable())) {
    throw new ClaudeCommandError(
      "Install tmux first: plenara claude runs the session in tmux (macOS: brew install tmux).",
    );
  }
}

async function findProject({ project, repos }: ClaudeRequest, deps: RunDeps): Promise<ResolvedProject> {
  const projects = await deps.listProjects();
  const slug = project === undefined ? undefined : await deps.resolveSlug(project);
  return resolveClaudeProject({ cwd: deps.cwd, projects, slug, repos }, deps.folders);
}

function warnOfOldServer(version: string | null, { cliVersion, log }: RunDeps): void {
  // An unknown version can't be compared, so it gives no warning. A 1.2.0 server with a 1.3.0
  // command does, but the run still goes on.
  if (!version || compareVersions(version, cliVersion) >= 0) return;
  log(
    `The Plenara server is ${version}, older than this command (${cliVersion}). Restart Plenara to get this ` +
      "version's fixes: quit the desktop app, or stop and rerun the dev server.",
  );
}

async function findCard(visit: Visit, state: ProjectState): Promise<ListedCard | null> {
  const { deps, request, project } = visit;
  const { cards, sessions, cloudUser, teamworkUser } = state;
  // Either user is null when its service didn't answer, so each field has a fallback and the
  // search by name still runs.
  const me = {
    teamworkId: teamworkUser?.id ?? null,
    name: cloudUser?.name ?? "",
    sub: cloudUser?.quellanSub ?? null,
  };
  // `Object.hasOwn` ignores inherited properties, so an id such as "constructor" doesn't count as
  // a session.
  const hasSession = (cardId: string) => Object.hasOwn(sessions, cardId);
  const card = findOpenCardByName(cards, request.name, { me, isShared: project.cloudSynced, hasSession });
  // A worktree card is accepted only if the resolved project has `repos`. Otherwise the run stops
  // before anything is planned or opened.
  if (card?.isolation === "worktree" && !project.repos) {
    throw new ClaudeCommandError(
      `Card ${card.id} runs in its worktree ${await deps.worktreeDir(card.id)}. Use another name, or attach ` +
        `with: tmux -L ${tmuxSocket(card.id)} attach -t main.`,
    );
  }
  if (card) assertSameRepos(card, request.repos);
  return card;
}

async function makePlan(
  { deps }: Visit,
  { sessions }: ProjectState,
  card: ListedCard | null,
): Promise<SessionPlan> {
  if (!card) return { kind: "create" };
  const record = Object.hasOwn(sessions, card.id) ? sessions[card.id] : undefined;
  const conversation = record?.claudeSessionId ?? null;
  // The two checks don't depend on each other, so they run together. Without a conversation id,
  // `hasTranscript` is false and no lookup is made.
  const [isTmuxAlive, hasTranscript] = await Promise.all([
    deps.tmuxAlive(card.id),
    conversation !== null && deps.transcriptExists(conversation),
  ]);
  return planClaudeSession({ card, isTmuxAlive, conversation, hasTranscript });
}

async function isOpen({ card, isStarted }: OpenedSession, deps: RunDeps): Promise<boolean> {
  if (!isStarted) deps.log(`Not started. Card ${card.id} stays where it is.`);
  else if (await deps.waitForTmux(card.id)) return true;
  else {
    deps.log(
      `The session for card ${card.id} did not open in tmux within 10 s. Check the card on the board.`,
    );
  }
  return false;
}

async function announce({ card }: OpenedSession, { deps }: Visit): Promise<void> {
  const { id, title, isolation, repos = [] } = card;
  if (isolation === "worktree" && repos.length > 0) {
    deps.log(
      `Card ${id} works in worktrees of ${repos.join(", ")} at ${await deps.worktreeDir(id)}. Complete it on the ` +
        "board to merge them back.",
    );
  }
  const prefix = await deps.tmuxPrefix(id);
  // A tmux inside another one gets a key only after the outer one has passed it on. With the
  // prefix `C-b`, the hint is `C-b C-b d` there and `C-b d` elsewhere.
  const hint = deps.insideTmux
    ? `${prefix} ${prefix} d detaches (your own tmux takes the first ${prefix})`
    : `${prefix} d detaches`;
  deps.log(`Attaching to card ${id} "${title}". ${hint}.`);
}

/**
 * The three listed kinds carry a message that is enough for the user. Any other error is
 * unexpected and keeps its stack, so that its origin can be found.
 */
function explain(error: unknown): string {
  const isTold = [ClaudeCommandError, ServerRpcError, RpcError].some((kind) => error instanceof kind);
  if (isTold) return errorMessage(error);
  return error instanceof Error ? error.stack || error.message : String(error);
}
