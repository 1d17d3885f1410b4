import { errorSentence } from "../../kit/error-sentence.js";
import { server } from "../../kit/rpc.js";
import { showToast } from "../../kit/toast-store.js";
import { refreshCards } from "../../shell/cards/card-lists.js";
import { startCard } from "../../shell/cards/start-card.js";
import { askAboutUpdate } from "../../shell/cards/update-question.js";
import { pageCache } from "../../shell/page-cache.js";
import { offerFolderTrust } from "../../shell/refusal.js";
import { type CardPlace, cardInput, missingIn } from "./card-input.js";
import { afterCancel, afterClose, afterCreate } from "./form-state.js";
import { uploadsSucceed } from "./prompt-files.js";
import { type Answers, type ResolvedForm, resolveForm } from "./resolve-form.js";
import type { TaskDraft } from "./task-draft.js";

export interface Submission {
  place: CardPlace;
  /** Also brings the card's agent to work. */
  isStart: boolean;
  onClose: () => void;
}

/**
 * Carries out a press of "Create" or "Start Task". Until the card is there, further presses do nothing, and "Cancel"
 * takes this one back.
 */
export async function submitTask(draft: TaskDraft, { place, isStart, onClose }: Submission): Promise<void> {
  if (draft.progress.press) return;
  const press = {};
  draft.report({ press });
  const isWanted = () => draft.progress.press === press;
  try {
    // Without them the card would get the program's own defaults, which skip permission prompts.
    const answers = await readAnswers(place.slug);
    if (!(await uploadsSucceed(draft)) || !isWanted()) return;
    if (isStart && !(await askAboutUpdate())) return;
    const models = await modelsToChooseFrom(draft, resolveForm(draft.form, answers));
    if (!isWanted()) return;

    const sent = draft.form;
    const resolved = resolveForm(sent, answers);
    const missing = missingIn(sent, resolved.options.model, models);
    if (missing) return showToast(missing, "warn");
    const input = { ...cardInput(place, sent, resolved), ...(isStart && { startingNow: true }) };
    const { id } = await server.board.createCard.mutate(input);
    void refreshCards();
    if (isStart) void startNewCard(draft, place.slug, id);
    // A form that was given up meanwhile may hold another card by now.
    if (!isWanted()) return;
    const next = afterCreate(draft.form, sent);
    draft.replace(next.isKeptOpen ? next : afterClose(next));
    if (!next.isKeptOpen) onClose();
  } catch (error) {
    showToast(errorSentence(error), "error");
    offerFolderTrust(error);
  } finally {
    if (isWanted()) draft.report({ press: null });
  }
}

export function cancelTask(draft: TaskDraft): void {
  draft.report({ press: null });
  draft.replace(afterCancel(draft.form));
}

async function startNewCard(draft: TaskDraft, slug: string, cardId: string): Promise<void> {
  draft.report({ isStarting: true });
  await startCard({ slug, cardId }, { isUpdateAsked: true });
  draft.report({ isStarting: false });
}

/** What the form shows is read from the same cache: nothing is asked twice. */
async function readAnswers(slug: string): Promise<Answers> {
  const [config, project, branches, skills] = await Promise.all([
    pageCache.config.get.ensureData(),
    pageCache.project.get.ensureData({ slug }),
    pageCache.project.branches.ensureData({ slug }).catch(() => undefined),
    pageCache.board.listAvailableSkills.ensureData({ slug }).catch(() => undefined),
  ]);
  // The list of servers can take many seconds, and is only a hint to the agent: what has come counts.
  const mcps = pageCache.board.listAvailableMcps.getData({ slug });
  return { config, project, branches, skills, mcps };
}

async function modelsToChooseFrom(draft: TaskDraft, { options }: ResolvedForm) {
  const { agent } = draft.form;
  if (agent === "claude" || options.model) return [];
  return pageCache.agents.models.ensureData({ id: agent }).then(
    ({ models }) => models,
    () => [],
  );
}
