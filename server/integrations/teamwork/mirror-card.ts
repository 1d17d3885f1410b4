import { withoutTrailingSlashes } from "../../../common/without-end.js";
import { type CreatedTask, createTeamworkTask } from "./create-task.js";
import { getTeamworkConfig } from "./teamwork-client.js";

export interface CardToMirror {
  /** The team cloud's address. Null if there is none. */
  workersUrl: string | null;
  slug: string;
  cardId: string;
  cardTitle: string;
  cardPrompt: string;
  tasklistId: number;
  assigneeUserIds?: number[];
  /** Counted from today. 0 means no due date. */
  dueDays?: number;
  workflowId?: number;
  stageId?: number;
  /** Whether to wait if Teamwork refuses because of too many requests. Set this when creating many tasks. */
  waitsForQuota?: boolean;
}

const DEFAULT_DUE_DAYS = 14;
const MAX_PROMPT_CHARACTERS = 1_500;

/** Creates a task for a card. Null if Teamwork isn't set up on this machine. */
export async function syncCardToTeamwork(card: CardToMirror): Promise<CreatedTask | null> {
  const site = await getTeamworkConfig();
  if (!site) return null;
  const { cardTitle: title, dueDays = DEFAULT_DUE_DAYS, waitsForQuota, ...task } = card;
  return createTeamworkTask(
    site,
    {
      ...task,
      title,
      description: teamworkTaskDescription(card),
      dueDate: dueDays > 0 ? dayIn(dueDays) : undefined,
    },
    { waitsForQuota, onStageFailure: (id) => `task ${id} created but stage move failed` },
  );
}

export function teamworkTaskDescription({
  workersUrl,
  slug,
  cardId,
  cardPrompt,
}: Pick<CardToMirror, "workersUrl" | "slug" | "cardId" | "cardPrompt">): string {
  const link = workersUrl && `View in Plenara: ${withoutTrailingSlashes(workersUrl)}/open/${slug}/${cardId}`;
  const isCut = cardPrompt.length > MAX_PROMPT_CHARACTERS;
  return [
    ...(link ? [link, ""] : []),
    ...(cardPrompt ? [cardPrompt.slice(0, MAX_PROMPT_CHARACTERS)] : []),
    ...(isCut ? ["", "[... truncated, see Plenara for full prompt]"] : []),
  ].join("\n");
}

/** Returns the date as YYYYMMDD, in local time. */
function dayIn(days: number): string {
  const date = new Date();
  date.setDate(date.getDate() + days);
  const two = (value: number) => String(value).padStart(2, "0");
  return `${date.getFullYear()}${two(date.getMonth() + 1)}${two(date.getDate())}`;
}
