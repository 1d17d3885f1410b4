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
  /** Slugs or ids of the projects whose clients the mail is about. */
  knowledgeProjectSlugs?: string[] | undefined;
  subject?: string | undefined;
  /** The item whose new mail is written anew. */
  after?: string | undefined;
}

const MAX_FORMER_DRAFTS = 10;
/** An answer knows its earlier drafts by its thread. A new mail has none, so each item notes those of the ones before it. */
const formerDrafts = z
  .array(z.object({ draftId: z.string(), messageId: z.string().optional() }))
  .optional()
  .catch(undefined);

/** Drafts a mail, however long that takes. What goes wrong is told on the item. */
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

/** The ids of the projects whose knowledge an answer may hold without anybody choosing it. */
export async function suggestKnowledgeProjects(
  { mailDrafts }: Pick<CoworkContext, "mailDrafts">,
  { from }: { from: string },
): Promise<{ slugs: string[] }> {
  return { slugs: await mailDrafts.projectsOfClients(from) };
}

/** The mail as the user left it. */
export async function updateEmailDraft(
  ctx: Pick<CoworkContext, "getCoworkerStore">,
  { id, draft }: { id: string; draft: EmailDraft },
): Promise<Item> {
  const items = await ctx.getCoworkerStore();
  return items.update(id, ({ output }) => {
    const { bodyHtml, ...plain } = draft;
    // Mail programs show the HTML. Once the text was changed, it still says what the text said before.
    const belongs = isObject(output) && output.body === draft.body && output.bodyHtml === bodyHtml;
    return { output: belongs ? draft : plain };
  });
}

type Outcome = Awaited<ReturnType<CoworkContext["mailDrafts"]["saveGmailDraft"]>>;

/** Saved again, the mail takes the place of its earlier draft: the wrong one would be as easily sent. */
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

/** What an item's mail was saved as. */
function ownDraftOf({ gmailDraftId, gmailDraftMessageId }: NonNullable<Item["links"]> = {}) {
  const messageId = typeof gmailDraftMessageId === "string" ? gmailDraftMessageId : undefined;
  return typeof gmailDraftId === "string" ? { draftId: gmailDraftId, messageId } : undefined;
}

/** The same with those of the items before it, the newest first. */
function draftsOf(links: Item["links"]) {
  const own = ownDraftOf(links);
  const former = formerDrafts.parse(links?.formerDrafts) ?? [];
  return (own ? [own, ...former] : former).slice(0, MAX_FORMER_DRAFTS);
}

export function sendEmail(ctx: CoworkContext, { id }: { id: string }): Promise<Item> {
  return handOver(ctx, id, "sendEmail", sendGmailEmail);
}

/** The system never sends mail. */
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
