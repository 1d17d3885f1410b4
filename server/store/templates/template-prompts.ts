export const E2E_PROMPT = `TASK
Run an end-to-end test of the recently merged work against the live production environment.

PRODUCTION URL
{{productionUrl}}

RECENT WORK
Find out what was merged last: look at the last merged pull request, or at the latest commits on the base branch when there is none. Sum it up in one paragraph before you begin.

CRITICAL PATHS
{{criticalPaths}}

ACCEPTANCE CRITERIA
[ What has to work for this release to count as good ]

STEPS
1. Open the production URL through the browser devtools MCP and take a snapshot of the page.
2. Walk each critical path from start to end. Take a screenshot at every step, and note console errors and failed requests.
3. Compare what you saw with the acceptance criteria.
4. For each defect, isolate the root cause in the code before you write it down.
5. Write the report.

GUARD RAILS
- This is a read-only walk. Ask before any step that writes, sends, buys or deletes something.
- Do not use or show real customer data.
- Leave no test data behind.

REPORT
Write ./e2e-report.md with one section per critical path: the steps, what was expected, what happened, and the screenshots. Close it with a table of all paths marked pass or fail, then a verdict (PASS, PASS with defects, or FAIL) and a recommendation: ship, hotfix or roll back.`;

/** Returns the prompt for an SEO audit. Its report names `preparedBy` as the author. */
export function seoPrompt(preparedBy: string): string {
  return `**Website URL: [ https://… ]**

Carry out a full SEO audit of this website. Back every finding with what you saw (URL, tag, status code or figure), and say so where something could not be checked.

1. **Technical SEO and indexability**: robots.txt, canonical tags, redirects, status codes, HTTPS, mobile rendering, Core Web Vitals, and pages that are blocked or orphaned.
2. **Tracking and analytics pixels**: which are installed, whether they fire once on every page, and which are missing or left over.
3. **Structured data**: the schema types in use, their errors and warnings, and the types that the site should add.
4. **On-page SEO**: titles, descriptions, headings, image texts, internal links, and duplicate or thin pages.
5. **Backlinks**: the profile's size and quality, toxic or lost links, and realistic opportunities.
6. **Google index health**: indexed against submitted pages, excluded pages with their reasons, and results that should not be there.
7. **Sitemap audit**: fetch every page that the sitemap lists, without sampling. Give a table with one row per URL: its status, keep or remove, and the exact action that a developer has to take.
8. **Google Business Profile and local SEO**: completeness, categories, reviews, and whether name, address and phone number agree everywhere.
9. **Content and keyword gaps**: what competitors rank for and this site does not, with the page that should cover it.
10. **Deliverables**: a list of everything to be done, ordered by impact.
11. **Branded report**: write the results as a Google Doc through the Google Drive MCP tools, with this outline:
    - Header block: title, website, date, and "Prepared by: ${preparedBy}"
    - One section per audit area above, each with a table of findings and a severity label (Critical, High, Medium or Low)
    - Priority plan
    - Quick wins
    - Roadmap for 30, 60 and 90 days
    - Appendix A: sitemap table
    - Appendix B: structured data to add, as code
    - Appendix C: keyword and content gaps
    - Appendix D: method and tools

Finish with the link to the document.`;
}
