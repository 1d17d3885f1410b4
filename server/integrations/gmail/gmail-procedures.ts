/*
 * Finds unread mails for new cards, reads the text of a single mail, and labels threads whose
 * cards exist. `fetchUnread` lists and reads the mails, then builds a draft for each and looks up
 * its project. `labelImported` closes the circle: the label it sets is the one that the search in
 * `fetchUnread` excludes. The caller has to call it with the thread ids, because fetching alone
 * labels nothing.
 */
import { ownValue } from "../../../common/json.js";
import { outsideLine } from "../../../common/outside/words.js";
import type { AgentsContext } from "../../agents/context.js";
import { errorMessage, log, logFailure } from "../../lib/log.js";
import { mapInParallel } from "../../store/trust/map-in-parallel.js";
import { matchThreadToProject } from "../inbox/match-project.js";
import { readTriage } from "../inbox/triage.js";
import { answerRecipients } from "../mail/answer-recipients.js";
import { getMailProvider } from "../mail/mail-provider.js";
import { classifyEmails } from "./classify-emails.js";
import {
  buildEmailCardDraft,
  type EmailCardDraft,
  type GmailMessage,
  toGmailMessage,
  unreadQueryForSender,
} from "./email-card.js";
import { getMessagesMetadata } from "./gmail-batch.js";
import { gmailAnswer } from "./gmail-errors.js";
import { GmailApiError } from "./gmail-fetch.js";
import { createGmailLabel, listGmailLabels, modifyThreadLabels } from "./gmail-labels.js";
import { getGmailMessage, listGmailMessages } from "./gmail-messages.js";
import { filesBesideMail, headerValue, messageBodyText } from "./mail-text.js";

/**
 * The search and the labeling must use the same name, otherwise mails that already have a card
 * would be offered again.
 */
const IMPORTED_LABEL = "Plenara/Imported";
const REQUESTS_AT_ONCE = 8;

export interface UnreadMail {
  count: number;
  drafts: {
    email: GmailMessage;
    draft: EmailCardDraft;
    /** The project that the mail belongs to. Null if it isn't known. */
    project: { id: string; slug: string; name: string } | null;
  }[];
  importedAt: string;
}

/**
 * Returns unread mails that have no card yet. With a sender, each has its text and what it asks for, otherwise only its
 * headers.
 */
export async function fetchUnread(
  ctx: ProjectContext,
  { sender, maxResults }: { sender: string; maxResults: number },
): Promise<UnreadMail> {
  // Taken once, so that all drafts and the result carry the same time.
  const importedAt = new Date().toISOString();
  const query = `${unreadQueryForSender(sender)} -label:"${IMPORTED_LABEL}"`;
  // A sender of only spaces counts as none, so its mails are read without their text. If Gmail
  // fails, the error is converted here and the projects aren't loaded.
  const emails = await gmailAnswer(readMail(query, maxResults, sender.trim() !== ""));
  const projectOf = await findProjects(ctx);
  const drafts = emails.map((email) => ({
    email,
    draft: buildEmailCardDraft(email, null, { importedAt }),
    project: projectOf(email),
  }));
  return { count: drafts.length, drafts, importedAt };
}

type ProjectContext = Pick<AgentsContext, "config" | "registry">;

/**
 * Loads the projects and the triage once and returns a function that matches one mail at a time
 * without loading anything again.
 */
async function findProjects({ config, registry }: ProjectContext) {
  const provider = getMailProvider(config);
  // A failure to get the account's address only leaves it empty. If one of the other two fails,
  // the whole call fails.
  const [projects, triage, accountEmail] = await Promise.all([
    registry.listWithSlugs(),
    readTriage(provider.id),
    provider.accountEmail().catch(() => ""),
  ]);
  return ({ from, threadId }: GmailMessage) => {
    const people = { from, to: "", accountEmail, triage: ownValue(triage, threadId) };
    const { slug } = matchThreadToProject(people, projects);
    // Stays undefined if the slug belongs to none of the projects, and the mail then gets null as
    // its project.
    const project = projects.find((each) => each.slug === slug);
    return project ? { id: project.id, slug: project.slug, name: project.name } : null;
  };
}

async function readMail(query: string, maxResults: number, isWhole: boolean): Promise<GmailMessage[]> {
  const { ids } = await listGmailMessages({ query, maxResults });
  if (isWhole) {
    const mails = await mapInParallel(ids, REQUESTS_AT_ONCE, (id) =>
      getGmailMessage(id).catch((error: unknown) => {
        // Skip a mail that was deleted after the list was read.
        if (error instanceof GmailApiError && [404, 410].includes(error.status)) return null;
        // Any other failure ends the whole read, so the caller never takes a partial list for a
        // complete one.
        throw error;
      }),
    );
    const found = mails.filter((mail) => mail !== null);
    return classifyEmails(await Promise.all(found.map(toGmailMessage)));
  }
  // Restores the order of the list, whatever order the metadata comes in. With ids a, b, c and
  // metadata for c and a, the result is a, c. The missing b adds an empty array, which `flatMap`
  // removes.
  const found = new Map((await getMessagesMetadata(ids)).map((mail) => [mail.id, mail]));
  return Promise.all(ids.flatMap((id) => found.get(id) ?? []).map(toGmailMessage));
}

export async function fetchThreadBody({ messageId }: { messageId: string }): Promise<{
  from: string;
  /** The recipients of an answer. */
  answerTo?: string;
  subject: string;
  body: string;
  /** The names of the attached files. */
  attachments?: string[];
  error?: string;
}> {
  // Doesn't throw if the mail can't be read. The failure is logged, and the caller gets empty
  // texts with `error` set, so it must check `error` before it uses the body.
  try {
    const message = await getGmailMessage(messageId);
    const { payload } = message;
    return {
      answerTo: answerRecipients(message),
      from: headerValue(payload?.headers, "From"),
      subject: headerValue(payload?.headers, "Subject"),
      body: await messageBodyText(payload),
      attachments: filesBesideMail(payload).map(({ filename }) => outsideLine(filename)),
    };
  } catch (error) {
    logFailure("gmail.fetchThreadBody", "could not read the email", error);
    return { from: "", subject: "", body: "", error: "Could not read the email." };
  }
}

/** Labels threads that have a card, so that they aren't offered again. */
export async function labelImported({ threadIds }: { threadIds: readonly string[] }): Promise<{
  labelId: string | null;
  labeled: number;
  errors: string[];
}> {
  let labelId: string;
  try {
    // Comes first because each change needs the label's id. If this fails, no thread is tried.
    labelId = await importedLabel();
  } catch (error) {
    const reason = errorMessage(error);
    logFailure("gmail.labelImported", "could not resolve the label", error);
    return {
      labelId: null,
      labeled: 0,
      errors: [`Could not resolve the "${IMPORTED_LABEL}" label: ${reason}`],
    };
  }
  const errors: string[] = [];
  // A failed thread is noted with its id and doesn't stop the ones after it.
  for (const threadId of threadIds) {
    try {
      await modifyThreadLabels(threadId, { add: [labelId] });
    } catch (error) {
      errors.push(`${threadId}: ${errorMessage(error)}`);
    }
  }
  // Each thread adds at most one error, so the difference is the number that succeeded. Five
  // threads with two errors give 3.
  const labeled = threadIds.length - errors.length;
  log(
    "gmail.labelImported",
    `labelId=${labelId} labeled=${labeled}/${threadIds.length} errors=${errors.length}`,
  );
  return { labelId, labeled, errors };
}

async function importedLabel(): Promise<string> {
  // The name must match exactly, including its case. The label is created only if the list doesn't
  // contain it.
  const known = (await listGmailLabels()).find(({ name }) => name === IMPORTED_LABEL);
  return known?.id ?? (await createGmailLabel(IMPORTED_LABEL)).id;
}
