import { errorSentence } from "../../kit/error-sentence.js";
import { longCall, server } from "../../kit/rpc.js";
import { reportKeptText } from "../../shell/rewriting.js";
import type { TaskForm } from "./form-state.js";
import type { TaskDraft } from "./task-draft.js";
import { revertForm } from "./templates.js";

/** Has an agent rewrite the prompt in more detail. "Revert" restores the user's text. */
export async function enhancePrompt(draft: TaskDraft, slug: string): Promise<void> {
  const { promptCount, prompt: rawPrompt, title } = draft.form;
  const isWanted = () => draft.form.promptCount === promptCount;
  draft.report({ isEnhancing: true, enhanceError: null });
  try {
    const input = { rawPrompt, title: title.trim() || undefined, slug };
    const { enhancedPrompt } = await server.board.enhancePrompt.mutate(input, longCall);
    if (!isWanted()) return;
    draft.report({ isEnhancing: false });
    if (draft.form.prompt === rawPrompt) draft.change({ ...revertState(draft.form), prompt: enhancedPrompt });
    else reportKeptText();
  } catch (error) {
    if (isWanted()) draft.report({ isEnhancing: false, enhanceError: errorSentence(error) });
  }
}

/**
 * Returns what "Revert" will restore. If the prompt is a template's, this is what the user had typed before, because a
 * template can be selected again.
 */
function revertState(form: TaskForm): Partial<TaskForm> {
  const { prompt, templatePrompt } = form;
  const typed = prompt === templatePrompt ? revertForm(form)?.prompt : undefined;
  if (typed !== undefined) return { previousPrompt: typed };
  return { previousPrompt: prompt, templateChoices: null };
}
