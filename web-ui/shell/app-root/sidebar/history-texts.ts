import { withoutPlanMode } from "../../../../common/card-defaults.js";
import { withoutTaskNote } from "../../../../common/made-of-task.js";
import { timeAgo } from "../../card-texts.js";
import { dayText } from "../../dates.js";

const WEEK_MS = 7 * 24 * 60 * 60 * 1000;
const MAX_PROMPT = 200;

/** Returns an age such as "5m ago", or the date if it is a week or older. */
export function historyAge(timestamp: string, now: number): string {
  const time = Date.parse(timestamp);
  return now - time >= WEEK_MS ? dayText(time) : timeAgo(timestamp, now);
}

export function shortPrompt(stored: string): string {
  const prompt = withoutTaskNote(withoutPlanMode(stored).trimStart());
  return prompt.length > MAX_PROMPT ? `${prompt.slice(0, MAX_PROMPT)}...` : prompt;
}
