import type { BulkDraftItem } from "../../../../common/mail/bulk-draft.js";
import type { TriageEntry } from "../../../../common/mail/inbox.js";
import type { AgentsContext } from "../../../agents/context.js";
import type { ProjectWithSlug } from "../../../store/projects/project-registry.js";
import { parseAddressList } from "../../mail/address-list.js";
import type { MailProvider, ThreadMessage } from "../../mail/mail-provider.js";

/** What the steps of a run share. */
export interface BulkRun {
  ctx: AgentsContext;
  provider: MailProvider;
  /** The user's address, in lower case. */
  accountEmail: string;
  projects: readonly ProjectWithSlug[];
  report(line: string): void;
}

/** A thread that needs an answer. */
export interface BulkThread {
  /** The result for this thread. Each step adds to it. */
  item: BulkDraftItem;
  /** The thread's messages without drafts, oldest first. */
  messages: readonly ThreadMessage[];
  last: ThreadMessage;
  /** The message ids of the thread's drafts. */
  draftMessageIds: readonly string[];
  /** What the triage file said about the thread when the run began. */
  triage: TriageEntry | undefined;
}

/** Checks whether the user wrote a message, maybe from another of their addresses. */
export function isOwn(
  { accountEmail }: Pick<BulkRun, "accountEmail">,
  { from, labels }: Pick<ThreadMessage, "from" | "labels">,
): boolean {
  return labels.includes("SENT") || parseAddressList(from)[0]?.email === accountEmail;
}

/** Sorts the messages by date if all of them have one. */
export function sortByDate(messages: readonly ThreadMessage[]): ThreadMessage[] {
  const at = ({ receivedAt = "" }: ThreadMessage) => Date.parse(receivedAt);
  return messages.every(at) ? messages.toSorted((a, b) => at(a) - at(b)) : [...messages];
}
