import { errorSentence } from "../../kit/error-sentence.js";
import { refusalCause } from "../../kit/refusal-cause.js";
import { server } from "../../kit/rpc.js";
import { showToast } from "../../kit/toast-store.js";
import { refreshCards } from "../../shell/cards/card-lists.js";
import { startCard } from "../../shell/cards/start-card.js";
import { askAboutUpdate } from "../../shell/cards/update-question.js";
import { pageCache } from "../../shell/page-cache.js";
import { type CardDestination, cardInput, explainMissing } from "./card-input.js";
import { afterCancel, afterClose, afterCreate, isTyped } from "./form-state.js";
import { uploadsSucceed } from "./prompt-files.js";
import { type Answers, type ResolvedForm, resolveForm } from "./resolve-form.js";
import { TaskDraft } from "./task-draft.js";

export interface Submission {
  destination: CardDestination;
  /** Whether to start the card's agent as well. */
  isStart: boolean;
  onClose: () => void;
}

/**
 * Creates the card after the user has pressed "Create" or "Start Task". Until the card exists, further presses do
 * nothing. "Cancel" stops this, unless the card is already being created.
 */
export async function submitTask(
  draft: TaskDraft,
  { destination, isStart, onClose }: Submission,
): Promise<void> {
  if (draft.progress.press) return;
  const press = {};
  draft.report({ press });
  const isWanted = () => draft.progress.press === press;
  try {
    // Wait for the user's settings. Without them, the card would get the program's own defaults, which skip permission
    // prompts.
    const answers = await readAnswers(destination.slug);
    if (!(await uploadsSucceed(draft)) || !isWanted()) return;
    if (isStart && !(await askAboutUpdate())) return;
    const models = await modelsToChooseFrom(resolveForm(draft.form, answers));
    if (!isWanted()) return;

    const sent = draft.form;
    const resolved = resolveForm(sent, answers);
    const missing = explainMissing(sent, resolved, models);
    if (missing) return showToast(missing, "warn");
    const input = {
      ...cardInput(destination, sent, resolved),
      wish: sent.wish,
      ...(isStart && { startingNow: true }),
    };
    draft.sent = server.board.createCard.mutate(input);
    const { id } = await draft.sent.finally(() => {
      draft.sent = null;
    });
    void refreshCards();
    // If the user has pressed "Cancel", don't start the card's agent. Don't close the dialog either, because the user
    // may already be writing the next card there.
    if (!isWanted()) return;
    if (isStart) void startNewCard(draft, destination.slug, id);
    const next = afterCreate(draft.form, sent);
    draft.replace(next.isKeptOpen ? next : afterClose(next));
    if (!next.isKeptOpen) onClose();
  } catch (error) {
    const ticket = refusalCause(error, "TICKET_WITHOUT_CARD");
    if (ticket && isWanted()) {
      const { key, title } = ticket;
      draft.change({ marrowbyTicket: { kind: "existing", key: String(key), title: String(title ?? "") } });
    }
    showToast(errorSentence(error), "error");
  } finally {
    if (isWanted()) draft.report({ press: null });
  }
}

/** Returns the draft of the next card. The cancelled draft keeps its content, in case the user wants it back. */
export function cancelTask(draft: TaskDraft): TaskDraft {
  draft.report({ press: null });
  draft.isGivenUp = true;
  const next = new TaskDraft();
  next.replace(afterCancel(draft.form));
  return next;
}

/**
 * Whether text would be lost with a draft that the user has left. First waits if a card is still being created from it.
 */
export async function isDiscarded(draft: TaskDraft): Promise<boolean> {
  await draft.pressEnds();
  const isMade = await draft.sent?.then(
    () => true,
    () => false,
  );
  return !isMade && isTyped(draft.form);
}

async function startNewCard(draft: TaskDraft, slug: string, cardId: string): Promise<void> {
  draft.report({ isStarting: true });
  await startCard({ slug, cardId }, { isUpdateAsked: true });
  draft.report({ isStarting: false });
}

/**
 * Reads the data that the form needs from the server. Uses the same cache as the form, so that nothing is requested
 * twice.
 */
async function readAnswers(slug: string): Promise<Answers> {
  const [config, project, branches, shape, skills] = await Promise.all([
    pageCache.config.get.ensureData(),
    pageCache.project.get.ensureData({ slug }),
    pageCache.project.branches.ensureData({ slug }).catch(() => undefined),
    pageCache.project.repoShape.ensureData({ slug }).catch(() => undefined),
    pageCache.board.listAvailableSkills.ensureData({ slug }).catch(() => undefined),
  ]);
  // Only take the list of MCP servers if it is already there. Reading it can take many seconds, and the servers are
  // only a hint to the agent.
  const mcps = pageCache.board.listAvailableMcps.getData({ slug });
  // Don't wait for the list of agents, because the card must get the agent that the form shows.
  const agents = pageCache.agents.list.getData();
  return { config, project, branches, shape, skills, mcps, agents };
}

async function modelsToChooseFrom({ agent, options }: ResolvedForm) {
  if (agent === "claude" || options.model) return [];
  return pageCache.agents.models.ensureData({ id: agent }).then(
    ({ models }) => models,
    () => [],
  );
}
