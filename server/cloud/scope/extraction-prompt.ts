/**
 * Builds the prompt that has Claude turn a statement of work into scope JSON. The shape names the
 * fields, the rules say how to fill them, and `scopeExtractionPrompt` puts both before the
 * document's text. `parseScopeExtraction` checks the answer against its own schema, so a field
 * that is renamed here must be renamed there too.
 */
const ANSWER_SHAPE = `{
  "milestones": [{ "id": "M1", "name": text, "startWeek": int or null, "endWeek": int or null, "start": "YYYY-MM-DD" or null, "due": "YYYY-MM-DD" or null, "sourceRef": text }],
  "items": [{ "id": "S1", "title": text, "description": text, "milestoneId": "M1", "sourceRef": text }],
  "exclusions": [{ "id": "X1", "text": text, "sourceRef": text }],
  "dateNote": text or null
}`;

/**
 * The parser depends on some of these rules. It refuses an answer without milestones, which the
 * "Unscheduled" one prevents for a document without phases. It also refuses an item that names an
 * unknown milestone, so the rule for items ends with the first milestone as a fallback.
 */
const RULES = `Milestones:
- One for each phase, stage or milestone that the document defines, in its own names and order.
- Timing relative to the kickoff ("weeks 3 to 6") sets startWeek and endWeek; start and due are then null.
- start and due are only for a full calendar date with the year. A date without a year stays null and is explained in dateNote.
- A document without phases gives exactly one milestone named "Unscheduled" with every timing field null.

Items:
- One discrete, testable unit of contracted work each: a deliverable, feature, integration, migration, training or documentation output that a reviewer can call done or not done.
- One item for each contracted deliverable or requirement, with its parts in the description. Never split it into steps, and never merge it with unrelated ones.
- Nothing that the document does not state.
- No items from pricing, payment terms, team roles, meeting cadence, legal terms or assumptions.
- Each item stands under the milestone that the document ties it to; else where the document's phasing puts that kind of work; else under the first milestone.
- title: under 90 characters. description: one to three sentences in the document's terms, enough to judge whether a task or a commit belongs to it.

Exclusions:
- One for each thing that the document calls out of scope, excluded, deferred to a later phase, or a change order.

sourceRef of every milestone, item and exclusion:
- The section number and heading, plus the page when the text carries "[page N]" markers, in the form "§2.1.3 Data Migration, p. 7".
- It must point at text that exists in the document.

dateNote:
- One or two sentences on how the document states its schedule (relative weeks, partial dates, none), or null when every milestone has full dates.`;

/**
 * The document's text goes in whole, so the prompt grows with the upload. The prompt forbids code
 * fences, but `parseScopeExtraction` also copes with an answer that has one.
 */
export function scopeExtractionPrompt(documentText: string, projectName: string): string {
  return `You read a client statement of work for the project "${projectName}" and turn it into the scope checklist that the delivery team is held to. Layouts differ: numbered deliverables, bullets of discovery findings, requirement tables, phase lists. Read for what was contracted, not for a template.

Return ONE JSON object and nothing else (no prose, no code fences):
${ANSWER_SHAPE}

${RULES}

SOW document:
"""
${documentText}
"""`;
}
