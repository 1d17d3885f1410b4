/*
 * Lets the user pick an unread mail, shows its text and offers the projects whose knowledge the
 * agent gets. A pick is written to the mail's entry in `mailDrafts`, and
 * `suggestKnowledgeProjects` then fills in the projects for its sender. The text is loaded
 * separately by `messageId`, and the `answerTo` that comes with it decides which address is shown
 * and passed to `StrangerNotes`.
 */
import { skipToken, useQuery } from "@tanstack/react-query";
import { Button } from "../../kit/button.js";
import { errorSentence } from "../../kit/error-sentence.js";
import type { Draft } from "../../kit/forms/use-draft.js";
import { Icon } from "../../kit/icon.js";
import { Spinner } from "../../kit/loading.js";
import { byItself, longCall, type RpcOutputs, rpc, server } from "../../kit/rpc.js";
import { showToast } from "../../kit/toast-store.js";
import { toggled } from "../../kit/toggled.js";
import { pageCache } from "../page-cache.js";
import { type AnsweredThread, type MailFields, mailDrafts } from "./mail-workflow.js";
import { StrangerNotes } from "./stranger-notes.js";

const UNREAD_OFFERED = 10;
/**
 * The pause in milliseconds between attempts to load a mail's text after a failure.
 */
const ASK_AGAIN_MS = 5_000;

type UnreadMail = RpcOutputs["gmail"]["fetchUnread"]["drafts"][number]["email"];

interface AnsweredMailProps {
  mailKey: string;
  mail: Draft<MailFields>;
  /**
   * If true, the inbox isn't offered and the projects can be selected at once. Otherwise they show
   * only after the inbox was loaded.
   */
  wasOpenedWithThread: boolean;
}

/** Shows which mail the user is answering, and selects the projects whose knowledge the agent gets. */
export function AnsweredMail({ mailKey, mail, wasOpenedWithThread }: AnsweredMailProps) {
  const { thread, knowledge } = mail.value;
  const text = useMailText(thread);
  // Uses `||` so that an empty address also falls through to the next source. Until the text is
  // loaded, the thread's own address counts, and without either the result is "".
  const answerTo = text.data?.answerTo || thread?.answerTo || "";
  // A mutation, so that the inbox is fetched on a click and not when the component shows. After a
  // failure there is no data and nothing is pending, so the button appears again.
  const inbox = rpc.gmail.fetchUnread.useMutation({
    trpc: longCall,
    onError: (error) => showToast(errorSentence(error, "Failed to fetch inbox"), "error"),
  });
  // Empty while the list is loading and also if that fails, which hides the selection of projects.
  const projects = rpc.project.list.useQuery().data ?? [];
  const isLoaded = inbox.data !== undefined;
  return (
    <>
      {!wasOpenedWithThread && !isLoaded && !inbox.isPending && (
        <Button
          type="button"
          className="self-start"
          onClick={() => inbox.mutate({ maxResults: UNREAD_OFFERED })}
        >
          Load unread inbox
        </Button>
      )}
      {inbox.isPending && (
        <p className="flex items-center gap-2 text-muted">
          <Spinner /> Fetching your inbox… (this can take a minute)
        </p>
      )}
      {inbox.data && (
        <UnreadThreads
          mails={inbox.data.drafts.map(({ email }) => email)}
          chosen={thread?.threadId}
          onChoose={(email) => void chooseThread(mailKey, email)}
        />
      )}
      {thread && <MailText thread={thread} answerTo={answerTo} text={text} />}
      {(isLoaded || wasOpenedWithThread) && projects.length > 0 && (
        <fieldset className="flex flex-wrap gap-1.5">
          <legend className="mb-1.5 text-label font-medium text-muted">Include knowledge from:</legend>
          {projects.map(({ id, name }) => (
            <Button
              key={id}
              type="button"
              size="sm"
              aria-pressed={knowledge.includes(id)}
              onClick={() => mail.change({ knowledge: toggled(knowledge, id) })}
            >
              {knowledge.includes(id) && <Icon name="check" />}
              <span className="truncate">{name}</span>
            </Button>
          ))}
        </fieldset>
      )}
      <StrangerNotes to={answerTo} projects={knowledge} />
    </>
  );
}

/**
 * Stores the choice at once, so that the user can go on writing, and adds the suggested projects
 * when the server answers.
 */
async function chooseThread(mailKey: string, email: UnreadMail): Promise<void> {
  // If the mail has no `answerTo`, the answer goes to its sender.
  const { threadId, messageId, from, answerTo = from, subject, snippet } = email;
  // The object also identifies this choice: after the request it is compared by identity with the
  // stored one. Picking the same mail twice makes two objects, so only the answer to the second
  // pick is used.
  const thread = { threadId, messageId, from, answerTo, subject, snippet };
  const entry = mailDrafts.entryOf(mailKey);
  // Clears the projects in the same change, because they were selected for the mail that was
  // picked before.
  entry.change({ thread, knowledge: [] });
  const tick = entry.awaitAnswer();
  // A failed request counts as no suggestions. The chosen mail stays and no error shows.
  const { slugs } = await pageCache.coworker.suggestKnowledgeProjects
    .fetch({ from: answerTo })
    .catch(() => ({ slugs: [] }));
  // If the user has picked another mail in the meantime, ignore these projects, because they belong to the earlier one.
  if (entry.edits.typed.thread === thread) tick({ knowledge: slugs });
}

interface UnreadThreadsProps {
  mails: readonly UnreadMail[];
  /**
   * A `threadId`, not a `messageId`. Undefined until a mail is picked, and then no button is
   * pressed.
   */
  chosen: string | undefined;
  onChoose: (mail: UnreadMail) => void;
}

function UnreadThreads({ mails, chosen, onChoose }: UnreadThreadsProps) {
  // The inbox counts as loaded even if it is empty, so this sentence takes the place of the button
  // that loads it.
  if (mails.length === 0) return <p className="text-muted">No unread threads found.</p>;
  return (
    <div className="flex flex-col gap-1.5">
      <p className="text-label font-medium text-muted">Pick a thread to reply to:</p>
      {mails.map((mail) => (
        <Button
          key={mail.messageId}
          type="button"
          aria-pressed={mail.threadId === chosen}
          onClick={() => onChoose(mail)}
          className="flex-col items-start! gap-0! py-1.5 text-left"
        >
          <span className="max-w-full truncate">{mail.subject || "(no subject)"}</span>
          <span className="max-w-full truncate text-label font-normal text-muted">
            {mail.from + (mail.snippet ? ` · ${mail.snippet}` : "")}
          </span>
        </Button>
      ))}
    </div>
  );
}

/**
 * Loads the full text of the picked mail. Without a thread, `skipToken` keeps the query from
 * running. The `messageId` is part of the key, so picking another mail never shows the text of the
 * previous one.
 */
function useMailText(thread: AnsweredThread | null) {
  const messageId = thread?.messageId;
  return useQuery({
    queryKey: ["text of mail", messageId],
    queryFn: messageId ? () => server.gmail.fetchThreadBody.mutate({ messageId }, byItself) : skipToken,
    retry: false,
    // Tries again after a failure, because the server may come back while the user is writing.
    refetchInterval: ({ state }) => (state.status === "error" ? ASK_AGAIN_MS : false),
  });
}

interface MailTextProps {
  thread: AnsweredThread;
  answerTo: string;
  /**
   * Passed in and not loaded here, because `AnsweredMail` needs the `answerTo` from the same
   * answer.
   */
  text: ReturnType<typeof useMailText>;
}

function MailText({ thread, answerTo, text }: MailTextProps) {
  const { from, subject, snippet } = thread;
  const { data, isPending, isError } = text;
  const files = data?.attachments ?? [];
  // Tells two failures apart: the server answered but reports an error in `data.error`, or the
  // request itself failed. Once there is an answer, only its own error counts.
  const problem = data ? data.error : isError && "Could not load the email.";
  // An empty body falls back to the snippet, and a problem is added in brackets. With the body "",
  // the snippet "Hi all" and the problem "Too long", the text is "Hi all (Too long)".
  const shown = data?.body || snippet;
  return (
    <section className="rounded-control border border-hairline bg-surface-2 px-3 py-2">
      <p className="wrap-anywhere">
        <span className="text-muted">Replying to: </span>
        <span className="font-medium">{subject || data?.subject || "(no subject)"}</span>
        <span className="text-muted"> · The answer goes to </span>
        {answerTo || from || data?.from}
      </p>
      {/* biome-ignore lint/a11y/noNoninteractiveTabindex: a text that holds nothing to stop at is scrolled by keys only when it is a stop itself. */}
      <p tabIndex={0} className="mt-2 max-h-40 overflow-y-auto whitespace-pre-wrap text-muted wrap-anywhere">
        {isPending
          ? "Loading the email..."
          : shown
            ? shown + (problem ? ` (${problem})` : "")
            : problem || "No preview available."}
      </p>
      {files.length > 0 && (
        <p className="mt-2 text-label text-muted wrap-anywhere">{`Attached: ${files.join(", ")}`}</p>
      )}
    </section>
  );
}
