/*
 * Turns the text of a client's order into a draft scope by having Claude answer in a fixed JSON
 * shape. The printed answer loses its fence, is parsed, if need be after a repair, and is checked
 * against a schema. The ids in the answer only connect items with milestones, and random ones
 * replace them in the result. A failure at any step throws, so the caller never gets part of a
 * scope.
 */
import { randomUUID } from "node:crypto";
import { z } from "zod";
import { parseJson } from "../../../common/json.js";
import {
  type ScopeDocument,
  scopeDocumentSchema,
  scopeExclusionSchema,
  scopeItemSchema,
  scopeMilestoneSchema,
} from "../../../common/records/scope.js";
import { runClaudePrint } from "../../agents/agent/claude-print.js";
import { readPrintAnswer, withoutFence } from "../../agents/text-jobs/answer.js";
import { extractionTimeoutMs } from "../../agents/text-jobs/extract-tasks.js";
import { repairLenientJson } from "../../agents/text-jobs/repair-json.js";
import { scopeExtractionPrompt } from "./extraction-prompt.js";

/**
 * Claude isn't asked for `manualDates` or `sourceVerified`. An answer needs at least one milestone
 * and one item, but its exclusions may be empty.
 */
const answerSchema = z.object({
  milestones: z.array(scopeMilestoneSchema.omit({ manualDates: true })).min(1),
  items: z.array(scopeItemSchema.omit({ sourceVerified: true })).min(1),
  exclusions: z.array(scopeExclusionSchema),
  dateNote: scopeDocumentSchema.shape.dateNote,
});

/** Has an agent extract the scope from a client's order, as a draft for the user to review. */
export async function extractScopeDocument(
  documentText: string,
  projectName: string,
  signal?: AbortSignal,
): Promise<ScopeDocument> {
  const timeoutMs = extractionTimeoutMs(documentText.length);
  const prompt = scopeExtractionPrompt(documentText, projectName);
  return parseScopeExtraction(await runClaudePrint(prompt, { timeoutMs, signal }));
}

export function parseScopeExtraction(output: string): ScopeDocument {
  const { milestones, items, exclusions, dateNote } = readAnswer(
    withoutFence(readPrintAnswer(output).result),
  );
  // Ids must differ across all three lists, not just within one. An item and a milestone that are
  // both `M1` make two ids but a set of one, which is refused.
  const ids = [...items, ...milestones, ...exclusions].map(({ id }) => id);
  if (new Set(ids).size < ids.length) throw new Error("Extraction repeats an id.");

  // Keeps the old id beside the new one, because items still name their milestone by the old one.
  // An item with `M1` finds the new UUID through this map.
  const phases = milestones.map((phase) => ({ idInAnswer: phase.id, phase: { ...phase, id: randomUUID() } }));
  const milestoneIds = new Map(phases.map(({ idInAnswer, phase }) => [idInAnswer, phase.id]));
  return {
    milestones: phases.map(({ phase }) => phase),
    items: items.map((item) => {
      const milestoneId = milestoneIds.get(item.milestoneId);
      if (!milestoneId) throw new Error(`Item ${item.id} points at unknown milestone ${item.milestoneId}.`);
      // Every item starts as verified. `extractScope` then passes the draft to
      // `verifyScopeSources` with the document's text.
      return { ...item, id: randomUUID(), milestoneId, sourceVerified: true };
    }),
    exclusions: exclusions.map((entry) => ({ ...entry, id: randomUUID() })),
    dateNote,
    projectStart: null,
    projectEnd: null,
  };
}

function readAnswer(text: string): z.infer<typeof answerSchema> {
  // The repair gets its turn only if plain parsing gives nothing, so valid JSON is never altered
  // by it.
  const value = parseJson(text) ?? parseJson(repairLenientJson(text));
  if (value === undefined)
    throw new Error(`Claude's result is not valid JSON. First 200 chars: ${text.slice(0, 200)}`);
  const answer = answerSchema.safeParse(value);
  if (!answer.success) throw new Error(`Extraction did not match the scope schema: ${answer.error.message}`);
  return answer.data;
}
