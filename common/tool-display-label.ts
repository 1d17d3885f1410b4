/** What each tool that a chip may use is called on the screen. */
export const CHIP_TOOL_LABELS: ReadonlyMap<string, string> = new Map([
  ["Read", "Read files"],
  ["Write", "Write files"],
  ["Edit", "Edit files"],
  ["Glob", "Find files"],
  ["Grep", "Search file contents"],
  ["WebSearch", "Search the web"],
  ["WebFetch", "Fetch web pages"],
  ["mcp__gmail_drafts__create_draft", "Save Gmail drafts"],
  ["mcp__marketing_tools__ads_budget_split", "Split an ads budget"],
  ["mcp__marketing_tools__social_schedule", "Lay out a social schedule"],
  ["mcp__marketing_tools__social_copy_check", "Check social copy"],
  ["mcp__marketing_tools__email_plan_volume", "Count email volume"],
  ["mcp__marketing_tools__email_html_check", "Check email HTML"],
  ["mcp__marketing_tools__content_counts", "Count words and keywords"],
]);

/** Describes an agent's tool for users. Returns the tool's own name if it has no description. */
export function toolDisplayLabel(name: string): string {
  return CHIP_TOOL_LABELS.get(name) ?? name;
}
