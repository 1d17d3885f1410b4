/*
 * Defines the tool that saves a Gmail draft and the function that answers its calls. A call passes
 * through the name check and the argument checks, becomes one MIME message, and goes to
 * createDraft; the agent gets the draft's id back as JSON.
 */
import type { Tool } from "@modelcontextprotocol/sdk/types.js";
import { createGmailDraft } from "../../server/integrations/gmail/gmail-drafts.js";
import { composeMimeMessage } from "../../server/integrations/mail/mime-message.js";

const text = (description: string) => ({ type: "string", description });

export const GMAIL_DRAFT_TOOL: Tool = {
  name: "create_draft",
  description:
    "Save an email as a draft in the person's Gmail for them to review and send. This tool can't send email.",
  inputSchema: {
    type: "object",
    properties: {
      to: text("Recipient address"),
      subject: text("Subject"),
      html: text("HTML body"),
      text: text("Plain-text body, shown by mail readers that don't render HTML"),
    },
    required: ["to", "subject", "html", "text"],
  },
};

/**
 * Takes the finished MIME message. It is a parameter of callGmailDraftTool, so a caller can
 * replace Gmail with another function.
 */
export type CreateDraft = (raw: string) => Promise<{ draftId: string }>;

/** Returns the answer for the agent. If the call is invalid, throws an error whose message is meant for the agent. */
export async function callGmailDraftTool(
  name: string,
  args: Record<string, unknown>,
  createDraft: CreateDraft = createGmailDraft,
): Promise<string> {
  if (name !== GMAIL_DRAFT_TOOL.name) throw new Error(`Unknown tool: ${name}`);
  // Inside this function, text is the plain-text body and hides the schema helper of the same
  // name.
  const { to, subject, html, text } = args;
  if (typeof to !== "string" || !to.trim()) throw new Error("A draft needs a recipient.");
  // A line break would end the recipient's header line and let the rest of the value start another
  // header.
  if (/[\r\n]/.test(to) || !to.includes("@")) {
    throw new Error("The recipient needs to be an email address on one line.");
  }
  // Only the type is checked here, so an empty subject or body is accepted, unlike a blank
  // recipient.
  if (typeof subject !== "string" || typeof html !== "string" || typeof text !== "string") {
    throw new Error("A draft needs a subject, an HTML body and a plain-text body.");
  }
  const { draftId } = await createDraft(composeMimeMessage({ to, subject, body: text, bodyHtml: html }));
  return JSON.stringify({ draftId });
}
