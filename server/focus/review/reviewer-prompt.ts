/**
 * Joins the instructions, the user's request and the diff into one prompt. The field names and the
 * exact quotes asked for here are what the parser and the placing of findings depend on, so they
 * must change together. A request of null is shown as not recorded, and a shortened diff is
 * announced to the reviewer.
 */
export function buildReviewerPrompt(request: string | null, diff: string, truncated: boolean): string {
  return [
    "You are reviewing one turn of changes that another AI coding assistant made in a code base.",
    "Look for bugs, unhandled edge cases, security problems, and code that does not do what the request asked.",
    "Do not comment on style, formatting or naming.",
    "Reply with only a JSON array and no other text. Each element is an object with:",
    '- "path": the file path as it appears in the diff',
    '- "quote": the exact line or lines of the new version of the file the comment is about, copied character for character',
    '- "comment": what is wrong and why, in one to three sentences',
    '- "suggestion" (optional): replacement text for the quoted lines',
    "Return [] when nothing needs fixing. At most 20 elements, the most important first.",
    "",
    `The request for this turn: ${request ?? "(not recorded)"}`,
    "",
    ...(truncated ? ["The diff was truncated; review what is shown."] : []),
    "Diff:",
    diff,
  ].join("\n");
}
