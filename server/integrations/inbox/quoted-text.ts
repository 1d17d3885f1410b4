/** Where a mail program puts the mails before. */
const HISTORY = [/^On .+ wrote:$/, /^-{2,}\s*original message\s*-{2,}$/i, /^_{5,}/];

/** Where a long address stands in it, mail programs break the line. */
const BROKEN_LINE = /^On (?=[^\n]*\n?[^\n]*@)[^\n]+\n[^\n]*\bwrote:[ \t\r]*$/gm;

const isQuoted = (line: string | undefined) => line?.startsWith(">") ?? false;

/** What somebody wrote anew, without the mails that they answered. Some answer between or below the quoted lines. */
export function stripQuotedText(body: string): string {
  const lines = body.replace(BROKEN_LINE, (text) => text.replace(/\r?\n/, " ")).split("\n");
  const kept: string[] = [];
  for (const [index, line] of lines.entries()) {
    const text = line.trim();
    if (isQuoted(text)) continue;
    if (HISTORY.some((form) => form.test(text))) {
      // Made from HTML, a mail doesn't mark what it quotes: all that follows may be old.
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
