import { effortChoices, planModePrefix } from "../../../common/card-defaults.js";
import type { CardCreateInput } from "../../shell/cards/types.js";
import type { TaskForm } from "./form-state.js";
import type { MarrowbyTicketChoice } from "./marrowby-ticket.js";
import type { ResolvedForm } from "./resolve-form.js";

/** The project and the column of a new card. */
export interface CardDestination {
  slug: string;
  columnId: string;
}

/** Returns what the form sends to the server. */
export function cardInput(
  destination: CardDestination,
  form: TaskForm,
  resolved: ResolvedForm,
): CardCreateInput {
  const { title, repos, baseRefs, preCommands, teamworkTicket, assignee } = form;
  const { options, baseBranch, skills, mcps } = resolved;
  const { model, effort, isolation, autoReview, autoCommit, planMode, skipPermissions } = options;
  const prompt = form.prompt.trim() || title.trim();
  return {
    slug: destination.slug,
    title: title.trim(),
    prompt: planMode ? planModePrefix + prompt : prompt,
    columnId: destination.columnId,
    isolation: isolation === "direct" ? "direct" : "worktree",
    ...(repos.length > 0 && { repos: [...repos] }),
    ...(Object.keys(baseRefs).length > 0 && { repoBaseRefs: { ...baseRefs } }),
    // If this is empty, the server uses the project's default base.
    baseRef: baseBranch,
    autoReview,
    autoCommit,
    dangerouslySkipPermissions: skipPermissions,
    effort: effortChoices.find(({ value }) => value === effort)?.value ?? "high",
    ...(model && { model }),
    agent: resolved.agent,
    skills: [...skills],
    preCommands: [...preCommands],
    mcps: [...mcps],
    ...(teamworkTicket && { teamworkTicketId: teamworkTicket.id, teamworkTicketTitle: teamworkTicket.title }),
    ...ticketFields(form.marrowbyTicket),
    ...(assignee?.name && { primaryAssigneeUserId: assignee.userId, primaryAssigneeName: assignee.name }),
  };
}

function ticketFields(choice: MarrowbyTicketChoice): Partial<CardCreateInput> {
  if (choice.kind === "existing" && choice.key) {
    return { marrowbyIssueKey: choice.key, marrowbyIssueTitle: choice.title };
  }
  if (choice.kind !== "new") return {};
  return { marrowbyNewIssue: true, ...(choice.projectKey && { marrowbyProjectKey: choice.projectKey }) };
}

/**
 * Returns what is still missing before the card can be started, although it can already be created. Null if nothing is
 * missing.
 */
export function explainMissingRepo(
  { repos }: Pick<TaskForm, "repos">,
  { options }: Pick<ResolvedForm, "options">,
  isMultiRepo: boolean,
): string | null {
  const needsRepo = isMultiRepo && options.isolation !== "direct" && repos.length === 0;
  return needsRepo ? "Pick at least one repository for the task to work in." : null;
}

/** Returns why the card can't be created yet. Null if it can. */
export function explainMissing(
  form: TaskForm,
  { agent, options }: Pick<ResolvedForm, "agent" | "options">,
  agentModels: readonly unknown[],
): string | null {
  if (!form.title.trim()) return "Give the task a title.";
  const needsModel = agent !== "claude" && !options.model && agentModels.length > 0;
  return needsModel ? "Choose a model for this agent." : null;
}
