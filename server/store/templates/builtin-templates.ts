import { brandName, hasIdentity } from "../../../common/org-brand.js";
import { normalizeTemplate, type TaskTemplate } from "../../../common/task-template.js";
import { currentBrand } from "../brand/current-brand.js";
import { E2E_PROMPT, seoPrompt } from "./template-prompts.js";

const E2E_SKILLS = [
  "chrome-devtools-mcp:chrome-devtools",
  "superpowers:brainstorming",
  "superpowers:writing-plans",
  "superpowers:systematic-debugging",
  "superpowers:verification-before-completion",
  "debugging-frontend-console",
  "userSettings:debugging-frontend-console",
  "running-quality-checks",
  "userSettings:running-quality-checks",
];

/**
 * Returns the built-in templates. Creates them on each call, because one of them contains the organization's name,
 * which can change.
 */
export function builtinTemplates(): TaskTemplate[] {
  const brand = currentBrand();
  return builtinTemplatesFor(hasIdentity(brand) ? brandName(brand) : "[ YOUR COMPANY ]");
}

export function listBuiltinTemplates(): TaskTemplate[] {
  return builtinTemplates().map(normalizeTemplate);
}

function builtinTemplatesFor(organization: string): TaskTemplate[] {
  const development = { group: "Development", skills: [] };
  return [
    {
      id: "qa-pass",
      name: "Quick QA Pass",
      ...development,
      options: { autoReview: true, autoCommit: false, planMode: false },
      prompt:
        "Do a quick QA pass on the recent changes. Check for bugs, missing error handling, and code quality issues.",
    },
    {
      id: "code-review",
      name: "Code Review",
      ...development,
      options: { autoReview: true, autoCommit: false, planMode: true },
      prompt:
        "Review the recent commits for code quality, potential bugs, security issues, and adherence to best practices.",
    },
    {
      id: "write-tests",
      name: "Write Tests",
      ...development,
      options: { autoReview: true, autoCommit: true, planMode: true },
      prompt:
        "Analyze the codebase and write tests for untested code. Focus on critical paths and edge cases.",
    },
    {
      id: "cleanup",
      name: "Code Cleanup",
      ...development,
      options: { autoReview: true, autoCommit: true, planMode: false },
      prompt:
        "Clean up the codebase: remove dead code, fix linting issues, improve naming, and organize imports.",
    },
    {
      id: "e2e-test",
      name: "E2E Test (production verification)",
      group: "Development",
      options: { autoReview: true, autoCommit: false, planMode: true },
      skills: [...E2E_SKILLS],
      prompt: E2E_PROMPT,
    },
    {
      id: "seo-audit",
      name: "SEO Site Audit",
      group: "Marketing",
      options: { autoReview: true, autoCommit: false, planMode: true },
      skills: [],
      prompt: seoPrompt(organization),
    },
  ];
}
