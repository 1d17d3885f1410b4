import { isObject } from "../../../common/json.js";
import { type EmailDraft, readEmailDraft } from "../../../common/mail/email-draft.js";
import type { CoworkItem } from "../cowork/cowork-items.js";
import { KeptState } from "../kept-state.js";

/** The mail that is answered. */
export interface AnsweredThread {
  threadId: string;
  messageId: string;
  from: string;
  subject: string;
  snippet: string;
}

/** One mail on its way from a few words to Gmail's drafts. */
export interface MailWorkflow {
  stage: "ask" | "working" | "review";
  mode: "compose" | "reply";
  /** Addresses, joined by ", ". */
  recipients: string;
  instruction: string;
  tone: string;
  thread: AnsweredThread | null;
  /** Ids of projects, in the order in which they were chosen. */
  knowledge: readonly string[];
  error: string | null;
  /** The Cowork item that holds the newest draft. */
  itemId: string | null;
  draft: EmailDraft | null;
  isSaving: boolean;
  /** What the user had typed for it elsewhere when it was last opened. */
  typed: string;
}

export interface MailToBegin {
  item?: CoworkItem | undefined;
  thread?: Omit<AnsweredThread, "snippet"> | undefined;
  knowledge?: readonly string[] | undefined;
  input?: { to: string; instruction: string; tone: string; isTyped?: boolean } | undefined;
}

export type KeptMail = KeptState<MailWorkflow>;

/** Where a mail that is no item yet was begun: at a thread, or as a new one. */
type Place = string | null;

const NEW_MAIL = "new mail";

/** For the life of the page, until the draft is saved: nobody loses a text by Escape. */
const mails = new Map<KeptMail, Place>();

/** The mail that somebody opens: as it was left, if they have begun it before. */
export function openMail(begin: MailToBegin): KeptMail {
  const { item, thread } = begin;
  const place = item ? null : (thread?.threadId ?? NEW_MAIL);
  // An item is found by its own draft: drafted again, the mail belongs to the new item.
  const isMeant = ([mail, begunAt]: [KeptMail, Place]) =>
    item ? mail.get().itemId === item.id : begunAt === place;
  const known = [...mails].find(isMeant)?.[0];
  if (known) {
    takeNewWords(known, begin);
    return known;
  }
  const mail = new KeptState(begunMail(begin));
  mails.set(mail, place);
  return mail;
}

/** Once its draft is in Gmail. */
export function forgetMail(mail: KeptMail): void {
  mails.delete(mail);
}

/** What was typed elsewhere since the mail was left is a new request. The draft stays at hand. */
function takeNewWords(mail: KeptMail, { input }: MailToBegin): void {
  if (!input?.isTyped || input.instruction === mail.get().typed || mail.get().stage === "working") return;
  mail.change({ stage: "ask", instruction: input.instruction, typed: input.instruction });
}

export function begunMail({ item, thread, knowledge = [], input }: MailToBegin): MailWorkflow {
  const asked = requestOf(item?.input);
  const draft = readEmailDraft(item?.output);
  const answered = thread ? { ...thread, snippet: "" } : asked.thread;
  return {
    stage: draft ? "review" : "ask",
    mode: asked.mode ?? (answered ? "reply" : "compose"),
    recipients: asked.to ?? input?.to ?? "",
    instruction: asked.instruction ?? input?.instruction ?? "",
    tone: asked.tone ?? input?.tone ?? "Friendly",
    thread: answered,
    knowledge: asked.knowledge ?? knowledge,
    error: item?.status === "failed" ? item.error || "This task failed." : null,
    itemId: item?.id ?? null,
    draft,
    isSaving: false,
    typed: input?.isTyped ? input.instruction : "",
  };
}

interface AskedMail extends Partial<Pick<MailWorkflow, "mode" | "instruction" | "tone" | "knowledge">> {
  to?: string | undefined;
  thread: AnsweredThread | null;
}

/** An item's request, as far as it can be read. */
function requestOf(input: unknown): AskedMail {
  const request = isObject(input) ? input : {};
  const text = (key: string) => (typeof request[key] === "string" ? request[key] : undefined);
  const [threadId, messageId] = [text("threadId"), text("messageId")];
  const { mode, knowledgeProjectSlugs: knowledge } = request;
  return {
    mode: mode === "reply" || mode === "compose" ? mode : undefined,
    to: text("to"),
    instruction: text("instruction"),
    tone: text("tone"),
    knowledge: Array.isArray(knowledge) ? knowledge.filter((id) => typeof id === "string") : undefined,
    thread:
      threadId && messageId
        ? { threadId, messageId, from: "", subject: text("subject") ?? "", snippet: "" }
        : null,
  };
}

/** A changed text is the whole mail: its HTML would still say, and show, what was there before. */
export function withBody(draft: EmailDraft, body: string): EmailDraft {
  return { ...draft, body, bodyHtml: undefined };
}

/** Whether there is enough to draft from. */
export function canDraft({ instruction, thread }: MailWorkflow, mode: MailWorkflow["mode"]): boolean {
  return instruction.trim() !== "" && (mode === "compose" || thread !== null);
}
