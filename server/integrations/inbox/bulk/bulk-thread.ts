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
  /** In small letters. */
  accountEmail: string;
  projects: readonly ProjectWithSlug[];
  report(line: string): void;
}

/** A thread that wants an answer. */
export interface BulkThread {
  /** The steps write down here what they did. */
  item: BulkDraftItem;
  /** Without drafts, oldest first. */
  messages: readonly ThreadMessage[];
  last: ThreadMessage;
  /** The messages of its drafts. */
  draftMessageIds: readonly string[];
  /** As it was when the run began. */
  triage: TriageEntry | undefined;
}

/** Whether the account's owner wrote it, maybe under another address of theirs. */
export function isOwn(
  { accountEmail }: Pick<BulkRun, "accountEmail">,
  { from, labels }: Pick<ThreadMessage, "from" | "labels">,
): boolean {
  return labels.includes("SENT") || parseAddressList(from)[0]?.email === accountEmail;
}

/** The messages in their order, where each says when it came. */
export function inOrder(messages: readonly ThreadMessage[]): ThreadMessage[] {
  const at = ({ receivedAt = "" }: ThreadMessage) => Date.parse(receivedAt);
  return messages.every(at) ? messages.toSorted((a, b) => at(a) - at(b)) : [...messages];
}
