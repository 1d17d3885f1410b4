import { outsideLine } from "../../../common/outside/words.js";
import type { Card } from "../../../common/records/board.js";

/** What an agent is told in addition to the card's prompt. None of these texts includes the blank line after it. */

const COMMIT_OFTEN =
  "IMPORTANT: After completing each logical change, commit your work with a descriptive commit message. " +
  "Do not wait until the end.";

const COMMIT_OWN_FILES = [
  "When you commit, stage the specific paths you changed (`git add <path> …`). Do NOT use `git add -A`, " +
    "`git add .`, or `git commit -a`. This worktree can also contain files written by other concurrent sessions, " +
    "and a broad stage commits their work under this task.",
  "Never stage a file with a time after `.conflict.` in its name, such as " +
    "`notes.conflict.2026-01-31T09-30-00-000Z.md`; those are sync artifacts, not your changes.",
];

export function commitBlock({ isBrief }: { isBrief: boolean }): string {
  return [COMMIT_OFTEN, ...(isBrief ? [] : COMMIT_OWN_FILES)].join("\n");
}

/** Explains how to fetch submodules, because git leaves their folders empty in a new worktree. */
export const SUBMODULES_BLOCK =
  "The submodules of this worktree are not checked out. `git submodule update --init <folder>` fetches the one that " +
  "you need. Do that again after a merge: git leaves its folder as it was, and `git add -A` would put the old one back " +
  "for everybody.";

export function skillsBlock(skills: readonly string[]): string {
  return skills.length > 0 ? `Use these skills for this task: ${skills.join(", ")}` : "";
}

export function mcpServersBlock(names: readonly string[]): string {
  return names.length > 0 ? `Use these MCP servers when relevant for this task: ${names.join(", ")}.` : "";
}

export function docsBlock(keywords: readonly string[]): string {
  if (keywords.length === 0) return "";
  return (
    "IMPORTANT: Before starting any implementation work, use the docs MCP (resolve_library_id then " +
    `get_library_docs) to look up current documentation for each of these: ${keywords.join(", ")}. This ensures you ` +
    "have the latest API references."
  );
}

export const MISSING_FILES =
  "The client's files are not here, whatever is said below. Tell the user so first, and ask for them if they are the brief.";

export function testAddressBlock(url: string | undefined): string {
  if (!url) return "";
  return (
    `When testing the UI with the chrome-devtools MCP, navigate to ${url} by default unless the task specifies a ` +
    "different URL."
  );
}

const TICKET_WRITING =
  "Write every Marrowby text for a project manager or a client who has not seen this card. A ticket description says " +
  "what is wrong or wanted, why it matters, and when it is done, in plain sentences. Do not copy the card prompt into " +
  "a ticket, and do not name card ids, branch names, commit hashes or file paths. No AI attribution. When this card's " +
  "ticket has an empty description,";

const PROPOSED = "propose one once you understand the task, and write it with update_issue after I agree.";
const PROPOSED_UNATTENDED = "say at the end what it could say.";

const TICKET_TIME =
  "Before you finish, call set_time_log_draft with a description of the work (first line: the outcome in at most 120 " +
  'characters; then up to five lines starting with "- "; no card ids, branch names or commit hashes; no AI ' +
  "attribution) and tag ids from list_tags, and call set_ticket_comment_draft with a comment for the ticket: what " +
  "changed, how it was checked, and what is left. I review both in the Log Time dialog. Do not call log_time, and do " +
  "not post that comment with add_comment: Plenara logs this card's time from its timer and posts the comment when I " +
  "complete the card.";

type Ticketed = Pick<Card, "marrowbyIssueKey" | "marrowbyIssueTitle">;

/**
 * Returns the instructions for the card's ticket. They don't tell an unattended agent to ask questions, because nobody
 * would answer and it would never start its work.
 */
export function ticketBlock(card: Ticketed, isUnattended = false): string {
  const writing = `${TICKET_WRITING} ${isUnattended ? PROPOSED_UNATTENDED : PROPOSED}`;
  return `Marrowby time logging: ${ticketOf(card, isUnattended)} ${writing} ${TICKET_TIME}`;
}

function ticketOf({ marrowbyIssueKey: key, marrowbyIssueTitle: title }: Ticketed, isUnattended: boolean) {
  if (key) {
    const ticket = `${key}${title ? ` (${outsideLine(title)})` : ""}`;
    const use = `This card is linked to Marrowby ticket ${ticket}. Use it: confirm it with get_issue from the marrowby MCP server`;
    return isUnattended
      ? `${use}.`
      : `${use}, and if I say it is wrong, find the right one and record it with set_marrowby_ticket.`;
  }
  const choice = isUnattended
    ? "Record the ticket with set_marrowby_ticket only if exactly one fits. Otherwise go on without one, and say at " +
      "the end which could fit."
    : "Ask me when more than one project or ticket could fit, and offer to create a ticket when none does. Record the " +
      "ticket with set_marrowby_ticket once I agree.";
  return (
    "At the start, use the marrowby MCP server to find where this work belongs: call resolve_project with the output " +
    "of `git remote get-url origin`, then find the ticket with get_issue or search_issues, following the server's " +
    `matching rules. ${choice}`
  );
}
