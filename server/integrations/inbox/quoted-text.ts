/** Where a mail program puts the mails before. */
const HISTORY = [/^On .+ wrote:$/, /^-{2,}\s*original message\s*-{2,}$/i, /^_{5,}/];

/** What somebody wrote anew, without the mails that they answered. */
export function stripQuotedText(body: string): string {
  const lines = body.split("\n");
  const end = lines.findIndex((line) => HISTORY.some((form) => form.test(line.trim())));
  return lines
    .slice(0, end === -1 ? undefined : end)
    .filter((line) => !line.trim().startsWith(">"))
    .join("\n")
    .trim();
}
