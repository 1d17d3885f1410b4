import { type EmailDraft, readEmailDraft } from "../../../common/mail/email-draft.js";
import { DraftKind } from "../../kit/forms/drafts.js";
import { changedNames } from "../../kit/forms/typed-fields.js";
import type { CoworkItem } from "../cowork/cowork-items.js";
import { KeptState } from "../kept-state.js";
import { forgetRewriting } from "../rewriting.js";

/** The mail that the user is answering. */
export interface AnsweredThread {
  threadId: string;
  messageId: string;
  from: string;
  /** The address that the answer goes to, if the caller knows it. */
  answerTo?: string | undefined;
  subject: string;
  snippet: string;
}

/** One mail, from the user's first words to a draft in Gmail. */
export interface MailFields {
  /** Addresses, joined by ", ". */
  recipients: string;
  instruction: string;
  tone: string;
  thread: AnsweredThread | null;
  /** The ids of the projects whose knowledge the agent gets, in the order in which they were selected. */
  knowledge: readonly string[];
  /** The newest draft, with the user's changes. */
  draft: EmailDraft | null;
  /** The instruction and the knowledge that the draft is based on. */
  draftedFrom: { suggested: string; knowledge: readonly string[] } | null;
  /** The Cowork item that contains the draft. */
  itemId: string | null;
}

/** The progress of a mail. It is kept even while the mail isn't open. */
interface MailWork {
  isDrafting: boolean;
  isSaving: boolean;
  error: string | null;
  /** Whether the request is shown although there is a draft. */
  isAsking: boolean;
}

export interface MailToBegin {
  item?: CoworkItem | undefined;
  thread?: Omit<AnsweredThread, "snippet"> | undefined;
  knowledge?: readonly string[] | undefined;
  input?: { to: string; instruction: string; tone: string; isTyped?: boolean } | undefined;
}

export type MailMode = "compose" | "reply";

/**
 * What the user has typed for each mail, by its `mailKey`. Each mail of a thread has a `mailKey` of its own, so that
 * the text for one mail doesn't show for the next.
 */
export const mailDrafts = new DraftKind<MailFields>("mail", { startsSomething: true });

const NEW_MAIL = "new";
const works = new Map<string, KeptState<MailWork>>();
const IDLE: MailWork = { isDrafting: false, isSaving: false, error: null, isAsking: false };

/** Returns the `mailKey` of the mail that the user opens. Their unfinished texts are kept under this key. */
export function openMail(begin: MailToBegin): string {
  const mailKey = mailKeyOf(begin);
  const { item } = begin;
  if (!works.has(mailKey)) {
    const error = item?.status === "failed" ? item.error || "This task failed." : null;
    workOf(mailKey).change({ error });
  }
  takeNewWords(mailKey, begin);
  return mailKey;
}

export function workOf(mailKey: string): KeptState<MailWork> {
  const work = works.get(mailKey) ?? new KeptState(IDLE);
  works.set(mailKey, work);
  return work;
}

/** Removes what the page has kept about a mail. Call this once its draft is in Gmail. */
export function forgetMail(mailKey: string): void {
  mailDrafts.entryOf(mailKey).discard();
  works.delete(mailKey);
  forgetRewriting(requestField(mailKey));
}

export const requestField = (mailKey: string) => `request of mail ${mailKey}`;

function mailKeyOf({ item, thread }: MailToBegin): string {
  if (!item) return thread ? answerKey(thread) : NEW_MAIL;
  const drafted = mailDrafts.findUnsaved(({ itemId }) => itemId === item.id);
  if (drafted) return drafted.object;
  for (let count = 1; ; count++) {
    const mailKey = `item ${item.id} ${count}`;
    // Skip a `mailKey` whose mail has been drafted again, because that mail now belongs to another item.
    if (mailDrafts.entryOf(mailKey).edits.typed.itemId === undefined) return mailKey;
  }
}

const answersOf = (threadId: string) => `answer ${threadId} `;
const answerKey = ({ threadId, messageId }: Pick<AnsweredThread, "threadId" | "messageId">) =>
  answersOf(threadId) + messageId;

/** Returns the request that the user typed for an earlier mail of the thread and never used. Null if there is none. */
export function earlierRequest(mailKey: string, thread: AnsweredThread | null): string | null {
  const earlier = earlierAnswer(mailKey, thread, ({ instruction }) => Boolean(instruction?.trim()));
  return earlier?.typed.instruction ?? null;
}

/**
 * Returns the drafted answer to an earlier mail of the thread, if it was never saved to Gmail. Opening it shows it as
 * the user left it.
 */
export function earlierDraft(mailKey: string, thread: AnsweredThread | null): MailToBegin | null {
  const earlier = earlierAnswer(mailKey, thread, ({ draft }) => Boolean(draft));
  if (!thread || !earlier) return null;
  const { threadId, subject } = thread;
  const messageId = earlier.object.slice(answersOf(threadId).length);
  const { suggested = "", knowledge } = earlier.typed.draftedFrom ?? {};
  return {
    thread: { threadId, messageId, from: "", subject },
    knowledge,
    input: { to: "", instruction: suggested, tone: earlier.typed.tone ?? "Professional" },
  };
}

function earlierAnswer(
  mailKey: string,
  thread: AnsweredThread | null,
  fits: (typed: Partial<MailFields>) => boolean,
) {
  if (!thread) return null;
  const answers = answersOf(thread.threadId);
  return mailDrafts.findUnsaved(
    (typed, object) => object !== mailKey && object.startsWith(answers) && fits(typed),
  );
}

/** If the user has typed another instruction elsewhere, shows it as a new request. Keeps the draft. */
function takeNewWords(mailKey: string, { input }: MailToBegin): void {
  if (!input?.isTyped || workOf(mailKey).get().isDrafting) return;
  const entry = mailDrafts.entryOf(mailKey);
  const { typed, began } = entry.edits;
  const known = typed.instruction === undefined ? typed.draftedFrom?.suggested : began.instruction;
  if (known === undefined || known === input.instruction) return;
  entry.discard(["instruction"]);
  workOf(mailKey).change({ isAsking: true });
}

/** Returns the fields of a mail before the user has typed anything. */
export function initialMail({ item, thread, knowledge = [], input }: MailToBegin): MailFields {
  const asked = requestOf(item);
  const draft = readEmailDraft(item?.output);
  const instruction = asked.instruction ?? input?.instruction ?? "";
  const known = asked.knowledge ?? knowledge;
  return {
    recipients: asked.to ?? input?.to ?? "",
    instruction,
    tone: asked.tone ?? input?.tone ?? "Friendly",
    thread: thread ? { ...thread, snippet: "" } : asked.thread,
    knowledge: known,
    draft,
    draftedFrom: draft && { suggested: instruction, knowledge: known },
    itemId: item?.id ?? null,
  };
}

export function modeOf({ item, thread }: MailToBegin): MailMode {
  const asked = requestOf(item);
  return asked.mode ?? (thread || asked.thread ? "reply" : "compose");
}

interface AskedMail extends Partial<Pick<MailFields, "instruction" | "tone" | "knowledge">> {
  mode?: MailMode | undefined;
  to?: string | undefined;
  thread: AnsweredThread | null;
}

/** Returns the request that an item was created with, as far as it can be read. */
function requestOf(item: CoworkItem | undefined): AskedMail {
  if (item?.kind !== "email") return { thread: null };
  const { threadId, messageId, subject = "", knowledgeProjectSlugs: knowledge, ...asked } = item.input;
  const { mode, to, instruction, tone } = asked;
  const thread = threadId && messageId ? { threadId, messageId, from: "", subject, snippet: "" } : null;
  return { mode, to, instruction, tone, knowledge, thread };
}

/** Replaces the text of a draft. Removes its HTML, which would still contain the old text. */
export function withBody(draft: EmailDraft, body: string): EmailDraft {
  return { ...draft, body, bodyHtml: undefined };
}

/** Returns the fields of the request that the user has changed. Ignores changes to the draft. */
export function changedRequest(fields: MailFields, initial: MailFields): (keyof MailFields)[] {
  const { recipients, instruction, tone, thread, knowledge } = fields;
  return changedNames({ recipients, instruction, tone, thread, knowledge }, initial);
}

/** Whether the agent has enough information for a draft. */
export function canDraft(
  { instruction, thread }: Pick<MailFields, "instruction" | "thread">,
  mode: MailMode,
): boolean {
  return instruction.trim() !== "" && (mode === "compose" || thread !== null);
}
