/** The lines that mail programs put above earlier mails. */
const HISTORY = [/^On .+ wrote:$/, /^-{2,}\s*original message\s*-{2,}$/i, /^_{5,}/];

/**
 * The line above an earlier mail, if the mail program has broken it because of a long address. The length limits keep
 * the search fast.
 */
const BROKEN_LINE = /^On [^\n]{1,300}\n[^\n]{0,300}\bwrote:[ \t\r]*$/gm;
const joinedLine = (text: string) => (text.includes("@") ? text.replace(/\r?\n/, " ") : text);

const isQuoted = (line: string | undefined) => line?.startsWith(">") ?? false;

/**
 * Returns the new text of a mail, without the mails that it quotes. Keeps text between and below the quoted lines,
 * because some people answer there.
 */
export function stripQuotedText(body: string): string {
  const lines = body.replace(BROKEN_LINE, joinedLine).split("\n");
  const kept: string[] = [];
  for (const [index, line] of lines.entries()) {
    const text = line.trim();
    if (isQuoted(text)) continue;
    if (HISTORY.some((form) => form.test(text))) {
      // Text that was made from HTML doesn't mark quoted lines, so everything from here on may be old.
      if (!isQuoted(nextText(lines, index + 1))) break;
    } else kept.push(line);
  }
  return kept.join("\n").trim();
}

function nextText(lines: readonly string[], start: number): string | undefined {
  for (let index = start; index < lines.length; index++) {
    const text = lines[index]?.trim();
    if (text) return text;
  }
  return undefined;
}
