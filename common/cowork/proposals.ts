/** The skill that writes all proposal documents. */
export const PROPOSAL_SKILL = "project-architect";

/** The documents of a proposal, in the groups that the user chooses from. */
export const PROPOSALS_CATALOG = [
  {
    id: "proposal",
    label: "Proposal & Scope",
    deliverables: [
      { id: "proposal", label: "Proposal" },
      { id: "sow", label: "Statement of Work" },
      { id: "estimate", label: "Estimate & Timeline" },
      { id: "scope", label: "Scope" },
    ],
  },
  {
    id: "technical",
    label: "Technical",
    deliverables: [
      { id: "tech-spec", label: "Tech Spec" },
      { id: "integrations", label: "Integrations" },
    ],
  },
  {
    id: "ux",
    label: "UX & Structure",
    deliverables: [
      { id: "sitemap", label: "Sitemap" },
      { id: "user-flows", label: "User Flows" },
      { id: "journeys", label: "Journeys" },
      { id: "walkthrough", label: "Walkthrough" },
    ],
  },
] as const;

/** Tells the agent what each document is, for chips without guidance of their own. */
export const DELIVERABLE_BRIEF: Readonly<Record<string, string>> = {
  proposal:
    "a client-facing project proposal: executive summary, understanding of the problem, proposed solution, scope of work, deliverables, timeline, investment, and next steps",
  sow: "a Statement of Work: executive summary, deliverable descriptions, assumptions, acceptance criteria, and terms",
  estimate:
    "an estimate and timeline: phased breakdown of work, effort and cost per phase, milestones, and total investment with a timeline",
  scope:
    "a scope document: rich requirement summaries with 5 or more testable acceptance criteria each, plus explicit exclusions",
  "tech-spec":
    "a technical specification: architecture rationale, data model, API contracts with examples, and integration points",
  integrations:
    "an integrations specification: each third-party integration with endpoints, auth, data flow, and error handling",
  sitemap: "a sitemap: URL structure, page inventory, auth requirements, and navigation hierarchy",
  "user-flows": "user flows: step-by-step flows with decision points, error paths, and recovery",
  journeys:
    "user journeys: persona-driven journeys with emotional context, edge cases, and performance expectations",
  walkthrough:
    "a feature walkthrough: a narrative per feature from the user's perspective, with technical notes",
};
