const MARKETING_PLAN = "marketing-plan";

/** Workflows that are screens of the app. The chip registry can list and order them, but they also work without it. */
const APP_WORKFLOWS: readonly { id: string; label: string; description: string }[] = [
  {
    id: MARKETING_PLAN,
    label: "Marketing plan",
    description: "A full marketing plan, tailored to stage, budget, and team.",
  },
  {
    id: "proposal-wizard",
    label: "Proposal intake",
    description: "What a client needs, as a page that they can approve.",
  },
  {
    id: "gsc-review",
    label: "Google Search Console",
    description: "How a site does in search, and what to fix first.",
  },
  {
    id: "redirects",
    label: "Redirects",
    description: "Check, correct, and complete a site's map of redirects.",
  },
  {
    id: "classify-pages",
    label: "Rewrite or reindex",
    description: "Which pages need new text, and which Google only has to read again.",
  },
  {
    id: "ads-performance",
    label: "Google Ads · Performance",
    description: "What an account's campaigns achieve, and what to change.",
  },
  { id: "ads-setup", label: "Google Ads · Set up", description: "Plan campaigns and build them, paused." },
  {
    id: "conversion-audit",
    label: "Conversion tracking audit",
    description: "Whether an account measures the conversions that it bids for.",
  },
  { id: "outreach", label: "Batch outbound", description: "A new site and a mail draft for each prospect." },
];

const IDS: ReadonlySet<string> = new Set(APP_WORKFLOWS.map(({ id }) => id));

/**
 * Returns the app's workflows that the registry doesn't list. A new registry only lists the marketing plan. If it lists
 * any other workflow, somebody has chosen what to show. Then this returns none, because the missing ones may have been
 * removed on purpose.
 */
export function missingAppWorkflows(listed: readonly { id: string }[]) {
  const known = listed.filter(({ id }) => IDS.has(id));
  if (known.some(({ id }) => id !== MARKETING_PLAN)) return [];
  const missing = APP_WORKFLOWS.filter(({ id }) => !known.some((chip) => chip.id === id));
  const skills = missing.map((workflow) => ({
    ...workflow,
    sampleSummary: "",
    hasSkill: false,
    inputs: [],
    result: null,
  }));
  // Put the missing workflows into a group of their own. A chip that is alone in its group opens directly, and would no
  // longer do so if a workflow joined it.
  return [{ id: "app", label: "app", skills }];
}
