import { TRPCClientError } from "@trpc/client";
import { server } from "../../kit/rpc.js";
import { refreshCards } from "../../shell/cards/card-lists.js";
import { startCard } from "../../shell/cards/start-card.js";
import { askAboutUpdate } from "../../shell/cards/update-question.js";
import { type MailRow, replyPrompt, subjectOf } from "./mail-rows.js";

/** Cards whose agent did not start, by project and mail: the next press starts the same one. */
const waitingCards = new Map<string, string>();

interface Reply {
  slug: string;
  row: MailRow;
  repos: readonly string[];
  onFailed: (error: unknown) => void;
}

/** Lets an agent draft an answer in Gmail. True when it is at work. */
export async function replyToMail({ slug, row, repos, onFailed }: Reply): Promise<boolean> {
  if (!(await askAboutUpdate())) return false;
  const name = `${slug} ${row.email.messageId}`;
  const tellFailure = (error: unknown) => {
    // Somebody removed the card.
    if (error instanceof TRPCClientError && error.data?.code === "NOT_FOUND") waitingCards.delete(name);
    onFailed(error);
  };
  let cardId = waitingCards.get(name);
  try {
    if (cardId) {
      // The start may have been refused for want of them.
      await server.board.updateCard.mutate({ slug, cardId, updates: { repos: [...repos] } });
    } else {
      cardId = await createReplyCard(slug, row, repos);
      waitingCards.set(name, cardId);
      void refreshCards();
    }
  } catch (error) {
    tellFailure(error);
    return false;
  }
  const isStarted = await startCard({ slug, cardId }, { isUpdateAsked: true, onFailed: tellFailure });
  if (!isStarted) return false;
  waitingCards.delete(name);
  // Else the mail would be offered again. What goes wrong there stands in the server's log.
  void server.gmail.labelImported.mutate({ threadIds: [row.email.threadId] }).catch(() => undefined);
  return true;
}

async function createReplyCard(slug: string, row: MailRow, repos: readonly string[]): Promise<string> {
  const { id } = await server.board.createCard.mutate({
    slug,
    title: subjectOf(row),
    prompt: replyPrompt(row),
    // The start moves it, and its time counts from then on.
    columnId: "backlog",
    isolation: "worktree",
    ...(repos.length > 0 && { repos: [...repos] }),
    autoReview: false,
    autoCommit: false,
    // A stranger's words: the agent asks before it acts on them.
    dangerouslySkipPermissions: false,
    effort: "high",
    sourceEmail: row.sourceEmail,
    startingNow: true,
  });
  return id;
}
