import { server } from "../../kit/rpc.js";
import { refreshCards } from "../../shell/cards/card-lists.js";
import { startCard } from "../../shell/cards/start-card.js";
import { askAboutUpdate } from "../../shell/cards/update-question.js";
import { type MailRow, replyPrompt, subjectOf } from "./mail-rows.js";

interface Reply {
  slug: string;
  row: MailRow;
  repos: readonly string[];
  onFailed: (error: unknown) => void;
}

/** Starts an agent that drafts a reply in Gmail. Returns whether it was started. */
export async function replyToMail({ slug, row, repos, onFailed }: Reply): Promise<boolean> {
  if (!(await askAboutUpdate())) return false;
  const { messageId, threadId } = row.email;
  let cardId: string;
  try {
    const card = await server.board.createCard.mutate({
      slug,
      title: subjectOf(row),
      prompt: replyPrompt(row),
      // Create the card in the backlog. Starting it moves it to In Progress, and its time counts from then on.
      columnId: "backlog",
      isolation: "worktree",
      autoReview: false,
      autoCommit: false,
      // The text comes from outside, so the agent must ask before it acts.
      dangerouslySkipPermissions: false,
      effort: "high",
      sourceEmail: row.sourceEmail,
      startingNow: true,
      // If the card can't be started or the mail can't be labelled, the user may press the button again. With the same
      // `wish`, they get the same card.
      wish: `reply ${messageId}`,
    });
    cardId = card.id;
    // Set the repositories again, because the card may exist from an earlier try that was refused without them.
    if (repos.length > 0)
      await server.board.updateCard.mutate({ slug, cardId, updates: { repos: [...repos] } });
  } catch (error) {
    onFailed(error);
    return false;
  }
  void refreshCards();
  if (!(await startCard({ slug, cardId }, { isUpdateAsked: true, onFailed }))) return false;
  // Label the mail, otherwise it would be offered again. Errors are only written to the server's log.
  void server.gmail.labelImported.mutate({ threadIds: [threadId] }).catch(() => undefined);
  return true;
}
