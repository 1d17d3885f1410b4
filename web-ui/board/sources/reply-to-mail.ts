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

/** Lets an agent draft an answer in Gmail. True when it is at work. */
export async function replyToMail({ slug, row, repos, onFailed }: Reply): Promise<boolean> {
  if (!(await askAboutUpdate())) return false;
  const { messageId, threadId } = row.email;
  let cardId: string;
  try {
    const card = await server.board.createCard.mutate({
      slug,
      title: subjectOf(row),
      prompt: replyPrompt(row),
      // The start moves it, and its time counts from then on.
      columnId: "backlog",
      isolation: "worktree",
      autoReview: false,
      autoCommit: false,
      // A stranger's words: the agent asks before it acts on them.
      dangerouslySkipPermissions: false,
      effort: "high",
      sourceEmail: row.sourceEmail,
      startingNow: true,
      // Its start may be refused, or its label in Gmail: the next press leads to the same card.
      wish: `reply ${messageId}`,
    });
    cardId = card.id;
    // That start may have been refused for want of them.
    if (repos.length > 0)
      await server.board.updateCard.mutate({ slug, cardId, updates: { repos: [...repos] } });
  } catch (error) {
    onFailed(error);
    return false;
  }
  void refreshCards();
  if (!(await startCard({ slug, cardId }, { isUpdateAsked: true, onFailed }))) return false;
  // Else the mail would be offered again. What goes wrong there stands in the server's log.
  void server.gmail.labelImported.mutate({ threadIds: [threadId] }).catch(() => undefined);
  return true;
}
