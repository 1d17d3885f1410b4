/*
 * Builds a page of the inbox by joining the mail provider's threads with the stored triage entries
 * and the registry's projects. `withProject` makes the join for one thread and fetches nothing
 * itself, so the caller has to pass in the account's address, the projects and the triage entry. A
 * thread ends up with a project, or with at most a suggested one.
 */
import { ownValue } from "../../../common/json.js";
import type { InboxPage, InboxThread, ThreadSummary, TriageEntry } from "../../../common/mail/inbox.js";
import type { AgentsContext } from "../../agents/context.js";
import { gmailAnswer } from "../gmail/gmail-errors.js";
import { getMailProvider } from "../mail/mail-provider.js";
import { isKnownClient } from "./known-client.js";
import { type MatchableProject, matchThreadToProject, suggestProjectForSender } from "./match-project.js";
import { readTriage } from "./triage.js";

export interface InboxSearch {
  /** A Gmail search query. Defaults to the inbox. */
  query?: string | undefined;
  maxResults: number;
  cursor?: string | null | undefined;
}

export async function listInboxThreads(
  { config, registry }: Pick<AgentsContext, "config" | "registry">,
  { query, maxResults, cursor }: InboxSearch,
): Promise<InboxPage> {
  const provider = getMailProvider(config);
  const reading = provider.listThreadsPage({ query, maxResults, pageToken: cursor ?? undefined });
  const [page, triage, projects] = await Promise.all([
    gmailAnswer(reading),
    readTriage(provider.id),
    registry.listWithSlugs(),
  ]);
  // A failure here doesn't fail the list, unlike the three reads above. With an empty address,
  // nobody counts as the user or a colleague when projects are matched.
  const accountEmail = await provider.accountEmail().catch(() => "");
  const threads = page.threads.map((thread) =>
    withProject(thread, { accountEmail, projects, triage: ownValue(triage, thread.threadId) }),
  );
  return { threads, nextPageToken: page.nextPageToken, triage };
}

export function withProject(
  thread: ThreadSummary,
  about: {
    accountEmail: string;
    projects: readonly (MatchableProject & { id: string })[];
    triage: TriageEntry | undefined;
  },
): InboxThread {
  const { accountEmail, projects, triage } = about;
  const { from, answerTo, participantEmails } = thread;
  const people = { from, to: participantEmails.join(","), accountEmail, triage };
  const { slug, reason } = matchThreadToProject(people, projects);
  // Finds nothing if several projects claim the thread, because `slug` is null then.
  const project = projects.find((each) => each.slug === slug);
  // Matching looks at all participants, but `knowsRecipients` looks only at `answerTo`.
  return {
    ...thread,
    project: project
      ? {
          id: project.id,
          slug: project.slug,
          name: project.name,
          reason,
          knowsRecipients: isKnownClient(answerTo, project),
        }
      : null,
    suggestedSlug: slug === null ? suggestProjectForSender(from, projects) : null,
  };
}
