/*
 * Writes review comments as one numbered text for the agent, each with its place, body and
 * optional replacement code. Every part after an item's first line is indented to belong to that
 * item.
 */
import { counted } from "../../../common/counted.js";
import type { FocusReviewComment } from "../../../common/records/focus-session.js";

const LANGUAGES: ReadonlyMap<string, string> = new Map(
  Object.entries({
    php: "php",
    ts: "ts",
    tsx: "tsx",
    js: "js",
    jsx: "jsx",
    mjs: "js",
    cjs: "js",
    go: "go",
    py: "python",
    rb: "ruby",
    rs: "rust",
    sql: "sql",
    json: "json",
    css: "css",
    scss: "scss",
    html: "html",
    vue: "vue",
    md: "markdown",
    yml: "yaml",
    yaml: "yaml",
    sh: "sh",
    java: "java",
  }),
);

type FeedbackComment = Pick<FocusReviewComment, "path" | "startLine" | "endLine" | "body" | "suggestion">;

/** Combines the comments of a review into one message to the agent. */
export function reviewFeedbackText(comments: readonly FeedbackComment[]): string {
  const count = counted(comments.length, "comment");
  return [`Review of your changes (${count}):`, ...comments.map(itemOf)].join("\n\n");
}

function itemOf({ path, startLine, endLine, body, suggestion }: FeedbackComment, index: number): string {
  const lines = endLine > startLine ? `${startLine}-${endLine}` : `${startLine}`;
  // A blank body is left out, but an empty suggestion still gets its block, because only undefined
  // means that there is none.
  return [
    `${index + 1}. ${path}:${lines}`,
    ...(body.trim() ? [indented(body.trim())] : []),
    ...(suggestion === undefined ? [] : suggested(path, suggestion)),
  ].join("\n");
}

function suggested(path: string, suggestion: string): string[] {
  const runs = suggestion.match(/`+/g) ?? [];
  // The fence must be longer than any run of backticks inside, or the code would close it early. A
  // suggestion containing three backticks gets a fence of four.
  const fence = "`".repeat(Math.max(3, ...runs.map((run) => run.length + 1)));
  // "src/App.TSX" gives "tsx". An unlisted ending gives a fence without a language.
  const language = LANGUAGES.get(path.slice(path.lastIndexOf(".") + 1).toLowerCase()) ?? "";
  const text = suggestion.replace(/\n$/, "");
  return [indented("Replace these lines with:"), indented(fence + language), indented(text), indented(fence)];
}

/**
 * Empty lines stay empty, so the indentation adds no trailing spaces.
 */
function indented(text: string): string {
  return text
    .split("\n")
    .map((line) => line && `   ${line}`)
    .join("\n");
}
