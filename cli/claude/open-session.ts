/*
 * Carries out a session plan and reports which card it used and whether the user let an agent run.
 * Creating, starting and resuming all go through bringAgent, which repeats the server call after
 * the user has agreed to a second agent. Attaching goes through join instead, because that agent
 * already runs and can only be sent text. Errors that need no decision from the user pass through
 * to the caller.
 */
import { mergeCardDefaults } from "../../common/card-defaults.js";
import { isObject, type JsonObject } from "../../common/json.js";
import { cardDefaultsSchema } from "../../common/records/project.js";
import { errorMessage } from "../../server/lib/log.js";
import { ServerRpcError } from "../../server/lib/loopback-rpc.js";
import { startWithTrustPrompt } from "../folder-trust-prompt.js";
import { buildNewCardInput } from "./new-card.js";
import type { SessionPlan } from "./plan.js";
import type { ProjectState, Visit } from "./visit.js";

export interface OpenedSession {
  card: { id: string; title: string; isolation: string; repos?: string[] };
  /** False if the user refused to allow the folder, or to start a second agent for the card. */
  isStarted: boolean;
}

/**
 * The limit allows 25 queries, at 0, 200 and so on up to 4,800 ms. Only the pauses count, so slow
 * queries make the real wait longer.
 */
const LIVE_LIMIT_MS = 5_000;
const LIVE_POLL_MS = 200;

/** Starts, joins or resumes the card's agent, as planned. Creates the card first if there is none. */
export async function openSession(
  visit: Visit,
  state: ProjectState,
  plan: SessionPlan,
): Promise<OpenedSession> {
  const { deps, request } = visit;
  switch (plan.kind) {
    case "create": {
      const card = await createCard(visit, state);
      // Passes no prompt, because createCard has already stored it in the card. The card exists by
      // now, so it remains even if the user declines the start.
      return { card, isStarted: await start(visit, card.id) };
    }
    case "attach": {
      const { card } = plan;
      await join(visit, card.id);
      // True even if the prompt didn't arrive, since join only logs that and the agent is running
      // anyway.
      return { card, isStarted: true };
    }
    case "start": {
      const { card, note } = plan;
      if (note) deps.log(note);
      return { card, isStarted: await start(visit, card.id, request.prompt) };
    }
    case "resume": {
      const { card } = plan;
      return { card, isStarted: await resume(visit, card.id) };
    }
  }
}

async function createCard({ deps, request, project, server }: Visit, state: ProjectState) {
  const { meta, config, teamworkUser } = state;
  const { slug, repos } = project;
  const input = buildNewCardInput({
    slug,
    repos,
    name: request.name,
    prompt: request.prompt,
    defaults: mergeCardDefaults(storedDefaults(meta.cardDefaults), storedDefaults(config.cardDefaults)),
    branch: await deps.currentBranch(),
  });
  // Needs both a teamwork user and a project that uses assignees. Otherwise the spread below adds
  // no fields.
  const isAssigned = teamworkUser && meta.teamworkFlags.assignees;
  return server.mutate("board.createCard", {
    ...input,
    startingNow: true,
    ...(isAssigned && { primaryAssigneeUserId: teamworkUser.id, primaryAssigneeName: teamworkUser.name }),
  });
}

/**
 * Gives undefined for stored values that don't fit the schema, instead of throwing.
 */
const storedDefaults = (value: unknown) => cardDefaultsSchema.safeParse(value).data;

/**
 * Wraps the mutation in a function, because bringAgent may have to send it more than once.
 */
function start(visit: Visit, cardId: string, promptOverride?: string): Promise<boolean> {
  const input = { slug: visit.project.slug, cardId, promptOverride };
  return bringAgent(visit, cardId, () => visit.server.mutate("session.start", input));
}

/**
 * Continues the conversation with the prompt as feedback. The plan was made from a check on the
 * command's side, but the server can still find no transcript, so the fallback belongs here.
 */
async function resume(visit: Visit, taskId: string): Promise<boolean> {
  const { deps, request, project, server } = visit;
  const input = { slug: project.slug, taskId, feedback: request.prompt };
  try {
    // The await matters: if the promise were returned directly, a rejection would bypass the catch
    // below.
    return await bringAgent(visit, taskId, () => server.mutate("session.resume", input));
  } catch (error) {
    if (!hasNoTranscript(error)) throw error;
    deps.log(
      "The server has no transcript of this card's conversation on this machine, so a fresh session starts.",
    );
    // The failed resume didn't use the prompt, so it is handed to the fresh session.
    return start(visit, taskId, request.prompt);
  }
}

/** Starts an agent. Asks the user if the server needs a decision first. False if the user says no. */
async function bringAgent(
  { deps, server }: Visit,
  taskId: string,
  call: () => Promise<unknown>,
): Promise<boolean> {
  // A user who agrees to a second agent causes the calls session.resume, session.allowSecondAgent,
  // session.resume. If the server refuses for the same reason again, the user is asked again.
  for (;;) {
    try {
      return await startWithTrustPrompt(call, deps.confirmTrust);
    } catch (error) {
      const elsewhere = causeOf(error, "BEGUN_ELSEWHERE");
      if (!elsewhere) throw error;
      // The server words the question itself, so its error message is shown as it is.
      if (!(await deps.confirm(errorMessage(error)))) return false;
      await server.mutate("session.allowSecondAgent", { taskId, owner: String(elsewhere.owner) });
    }
  }
}

const hasNoTranscript = (error: unknown) => causeOf(error, "NO_LOCAL_TRANSCRIPT") !== null;

/**
 * Returns the cause itself and not just a yes or no, because bringAgent also reads its owner. Null
 * for errors that don't come from the server or have another type.
 */
function causeOf(error: unknown, type: string): JsonObject | null {
  const cause = error instanceof ServerRpcError ? error.cause : null;
  return isObject(cause) && cause.type === type ? cause : null;
}

/** Joins an agent that is already running, and sends it the prompt if there is one. */
async function join(visit: Visit, taskId: string): Promise<void> {
  const { deps, request, project, ready, server } = visit;
  // This has to come before the prompt is sent, as a server that has just started may not know the
  // agent yet.
  if (ready.isFreshlyBooted) await waitForLiveSession(visit, taskId);
  if (!request.prompt) return;
  const input = { slug: project.slug, taskId, text: request.prompt };
  const { delivered } = await server.mutate("session.sendText", input);
  if (!delivered) deps.log("The prompt was not delivered. Type it in the session.");
}

/** Waits until a server that has just started has found the agent, which continued without it. */
async function waitForLiveSession({ deps, project, server }: Visit, taskId: string): Promise<void> {
  // Running out of time is not an error. The function just returns, and join tries to send the
  // prompt anyway.
  for (let waited = 0; waited < LIVE_LIMIT_MS; waited += LIVE_POLL_MS) {
    const sessions = await server.query("session.list", { slug: project.slug });
    if (Object.hasOwn(sessions, taskId) && sessions[taskId]?.alive) return;
    await deps.sleep(LIVE_POLL_MS);
  }
}
