import { z } from "zod";
import { isObject } from "../../../common/json.js";
import {
  DRAFT_CHANGED,
  type EmailDraft,
  type MailToDraft,
  readEmailDraft,
} from "../../../common/mail/email-draft.js";
import type { CoworkerItem } from "../../../common/records/cowork.js";
import { errorMessage, log } from "../../lib/log.js";
import { RpcError } from "../../lib/rpc-error.js";
import type { CoworkContext } from "../context.js";
import { noteWentOut } from "./went-out.js";

type Item = Readonly<CoworkerItem>;

export interface EmailRequest
  extends Pick<MailToDraft, "mode" | "threadId" | "messageId" | "to" | "instruction" | "tone"> {
  /** The slugs or ids of some projects. The agent is told what the team knows about their clients. */
  knowledgeProjectSlugs?: string[] | undefined;
  subject?: string | undefined;
  /** The id of the item with the previous version, if the user lets an agent write a new mail once more. */
  after?: string | undefined;
}

const MAX_FORMER_DRAFTS = 10;
/**
 * The Gmail drafts of a new mail's earlier versions. Answers don't need this, because their earlier drafts are found
 * through the thread.
 */
const formerDrafts = z
  .array(z.object({ draftId: z.string(), messageId: z.string().optional() }))
  .optional()
  .catch(undefined);

/** Lets an agent draft a mail and waits for it. Errors are put on the item. */
export async function runEmail(ctx: CoworkContext, request: EmailRequest): Promise<Item> {
  const items = await ctx.getCoworkerStore();
  const { mode, threadId, after } = request;
  const former = mode === "compose" && after ? draftsOf((await items.get(after))?.links) : [];
  const { id } = await items.create({ type: "email", title: `Email · ${mode}`, input: request });
  const fail = (error: string) => items.update(id, { status: "failed", error });
  try {
    const output = await draftFor(ctx, request);
    if (!output) return await fail("Couldn't draft the email — try rephrasing.");
    const about = output.subject || (mode === "reply" ? "reply" : request.to || "new");
    return await items.update(id, {
      status: "ready",
      title: `Email · ${about}`,
      output,
      ...(threadId && { links: { gmailThreadId: threadId } }),
      ...(former.length > 0 && { links: { formerDrafts: former } }),
    });
  } catch (error) {
    return fail(errorMessage(error) || "Email run failed");
  }
}

async function draftFor({ mailDrafts }: CoworkContext, request: EmailRequest): Promise<EmailDraft | null> {
  const { knowledgeProjectSlugs = [], subject = "", after: _, ...mail } = request;
  const query = `${subject} ${mail.instruction}`.trim();
  const customerContext =
    knowledgeProjectSlugs.length > 0
      ? await mailDrafts.loadCustomerKnowledge(knowledgeProjectSlugs, query)
      : "";
  return mailDrafts.generateEmailDraft({ ...mail, ...(customerContext && { customerContext }) });
}

/**
 * Returns the ids of the projects whose knowledge can be used in an answer without asking the user, because the sender
 * is their client.
 */
export async function suggestKnowledgeProjects(
  { mailDrafts }: Pick<CoworkContext, "mailDrafts">,
  { from }: { from: string },
): Promise<{ slugs: string[] }> {
  return { slugs: await mailDrafts.projectsOfClients(from) };
}

/** Stores a mail as the user edited it. */
export async function updateEmailDraft(
  ctx: Pick<CoworkContext, "getCoworkerStore">,
  { id, draft }: { id: string; draft: EmailDraft },
): Promise<Item> {
  const items = await ctx.getCoworkerStore();
  return items.update(id, ({ output }) => {
    const { bodyHtml, ...plain } = draft;
    // Mail programs show the HTML. If the text has changed, the HTML is outdated, so drop it.
    const belongs = isObject(output) && output.body === draft.body && output.bodyHtml === bodyHtml;
    return { output: belongs ? draft : plain };
  });
}

type Outcome = Awaited<ReturnType<CoworkContext["mailDrafts"]["saveGmailDraft"]>>;

/** Saves a mail as a draft in Gmail. Replaces its earlier draft, otherwise the user could send the wrong one. */
export function saveEmailDraft(
  ctx: CoworkContext,
  { id, mayReplaceChanged = false }: { id: string; mayReplaceChanged?: boolean | undefined },
): Promise<Item> {
  return handOver(ctx, id, "saveEmailDraft", async (draft, links) => {
    const earlier = ownDraftOf(links);
    const former = draftsOf(links).filter((known) => known.draftId !== earlier?.draftId);
    const outcome = await ctx.mailDrafts.saveGmailDraft(draft, { earlier, former, mayReplaceChanged });
    if (!outcome.ok && outcome.isChanged) {
      throw new RpcError("CONFLICT", outcome.error, { type: DRAFT_CHANGED });
    }
    return outcome;
  });
}

/** Returns the Gmail draft in which an item's mail was last saved. */
function ownDraftOf({ gmailDraftId, gmailDraftMessageId }: NonNullable<Item["links"]> = {}) {
  const messageId = typeof gmailDraftMessageId === "string" ? gmailDraftMessageId : undefined;
  return typeof gmailDraftId === "string" ? { draftId: gmailDraftId, messageId } : undefined;
}

/** Returns the Gmail drafts of an item and of the mail's earlier versions, newest first. */
function draftsOf(links: Item["links"]) {
  const own = ownDraftOf(links);
  const former = formerDrafts.parse(links?.formerDrafts) ?? [];
  return (own ? [own, ...former] : former).slice(0, MAX_FORMER_DRAFTS);
}

export function sendEmail(ctx: CoworkContext, { id }: { id: string }): Promise<Item> {
  return handOver(ctx, id, "sendEmail", sendGmailEmail);
}

/** Always fails, because the app never sends mails. */
async function sendGmailEmail(): Promise<Outcome> {
  const error = "Sending from the coworker isn't available yet — save to Gmail drafts and send from Gmail.";
  return { ok: false, error };
}

async function handOver(
  ctx: Pick<CoworkContext, "getCoworkerStore">,
  id: string,
  action: "saveEmailDraft" | "sendEmail",
  act: (draft: EmailDraft, links: Item["links"]) => Promise<Outcome>,
): Promise<Item> {
  const items = await ctx.getCoworkerStore();
  const item = await items.get(id);
  const draft = readEmailDraft(item?.output);
  if (!draft) throw new Error("Item or draft not found");
  const outcome = await act(draft, item?.links);
  if (!outcome.ok) {
    log(`coworker.${action}`, `action failed: ${outcome.error}`, "error");
    return items.update(id, { status: "failed", error: outcome.error || "Save draft failed" });
  }
  await noteWentOut(ctx, id, {
    links: { gmailDraftId: outcome.id, gmailDraftMessageId: outcome.messageId },
  });
  return items.update(id, { status: "sent", error: undefined });
}
