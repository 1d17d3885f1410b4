import { projectsForEmailDomain, senderDomain } from "../../../common/email-domains.js";
import { isObject } from "../../../common/json.js";
import { type EmailDraft, type MailToDraft, readEmailDraft } from "../../../common/mail/email-draft.js";
import type { CoworkerItem } from "../../../common/records/cowork.js";
import { errorMessage, log } from "../../lib/log.js";
import type { CoworkContext } from "../context.js";

type Item = Readonly<CoworkerItem>;

export interface EmailRequest
  extends Pick<MailToDraft, "mode" | "threadId" | "messageId" | "to" | "instruction" | "tone"> {
  /** Slugs or ids of the projects whose clients the mail is about. */
  knowledgeProjectSlugs?: string[] | undefined;
  subject?: string | undefined;
}

/** Drafts a mail, however long that takes. What goes wrong is told on the item. */
export async function runEmail(ctx: CoworkContext, request: EmailRequest): Promise<Item> {
  const items = await ctx.getCoworkerStore();
  const { mode, threadId } = request;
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
    });
  } catch (error) {
    return fail(errorMessage(error) || "Email run failed");
  }
}

async function draftFor({ mailDrafts }: CoworkContext, request: EmailRequest): Promise<EmailDraft | null> {
  const { knowledgeProjectSlugs = [], subject = "", ...mail } = request;
  const query = `${subject} ${mail.instruction}`.trim();
  const customerContext =
    knowledgeProjectSlugs.length > 0
      ? await mailDrafts.loadCustomerKnowledge(knowledgeProjectSlugs, query)
      : "";
  return mailDrafts.generateEmailDraft({ ...mail, ...(customerContext && { customerContext }) });
}

/** The ids of the projects that a sender's mails may be about. */
export async function suggestKnowledgeProjects(
  { registry }: Pick<CoworkContext, "registry">,
  { from }: { from: string },
): Promise<{ slugs: string[] }> {
  const domain = senderDomain(from);
  if (!domain) return { slugs: [] };
  const projects = (await registry.list()).map((project) => ({ ...project, slug: project.id }));
  return { slugs: projectsForEmailDomain(domain, projects) };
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

type Outcome = { ok: true; id: string } | { ok: false; error: string };

export function saveEmailDraft(ctx: CoworkContext, { id }: { id: string }): Promise<Item> {
  return handOver(ctx, id, "saveEmailDraft", (draft) => ctx.mailDrafts.saveGmailDraft(draft));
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
  act: (draft: EmailDraft) => Promise<Outcome>,
): Promise<Item> {
  const items = await ctx.getCoworkerStore();
  const draft = readEmailDraft((await items.get(id))?.output);
  if (!draft) throw new Error("Item or draft not found");
  const outcome = await act(draft);
  if (!outcome.ok) {
    log(`coworker.${action}`, `action failed: ${outcome.error}`, "error");
    return items.update(id, { status: "failed", error: outcome.error || "Save draft failed" });
  }
  return items.update(id, ({ links = {} }) => ({
    status: "sent",
    error: undefined,
    links: { ...links, gmailDraftId: outcome.id },
  }));
}
