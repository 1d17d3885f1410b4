/*
 * Checks an email by combining the findings of the HTML linter with the one about the plain-text
 * part. Its own work is to bound the input, merge the results and return just the rule and detail
 * of each finding.
 */
import { z } from "zod";
import { lintEmailHtml, plainTextFinding } from "../../common/brand/email-lint.js";
import { EMAIL_LIMITS } from "../../common/email-limits.js";
import { marketingTool } from "./marketing-tool.js";

export const emailHtmlCheck = marketingTool({
  name: "email_html_check",
  description:
    "Check an email's HTML and plain-text part for the failures nobody sees until a list opens it: no plain text, images without alt text, a layout Outlook collapses, no unsubscribe, a message Gmail will clip. Returns findings; an empty list means it passes.",
  input: z.object({
    html: z.string().max(4 * EMAIL_LIMITS.maxBytes),
    text: z
      .string()
      .max(2_000_000)
      .describe("The plain-text part. Leave it out when the email has none.")
      .optional(),
  }),
  run({ html, text }) {
    // The plain-text finding stands last and is null when there is nothing to report, so nulls are
    // removed before the fields are read.
    const findings = [...lintEmailHtml(html), plainTextFinding(text)].filter((finding) => finding !== null);
    return { findings: findings.map(({ rule, detail }) => ({ rule, detail })) };
  },
});
