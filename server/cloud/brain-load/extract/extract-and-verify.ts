/*
 * Turns one source document into entries worth keeping and a record of what was refused. A first
 * agent request proposes candidates, and a second one judges them against the same source text and
 * profile. Each candidate then also has to pass the local check from `verifierOf`, which uses no
 * agent. If the first reply holds no candidates, the second request is never sent.
 */
import type { BrainLoadOutcome, BrainLoadProfile } from "../../../../common/records/brain-load.js";
import type { StructuredCall } from "../../../agents/agent/structured-call.js";
import { type BrainLoadItem, formatSourceForModel } from "../item.js";
import {
  type Candidate,
  type Entry,
  extractionSchema,
  type Refusal,
  type SourceReference,
  verdictSchema,
} from "./candidates.js";
import { extractionPrompt, verificationPrompt } from "./prompts.js";
import { verifierOf } from "./verify-candidate.js";

export interface Extraction {
  entries: Entry[];
  refused: Refusal[];
  /** The number of refused facts, by reason. */
  dropped: Record<string, number>;
  outcomes: BrainLoadOutcome[];
}

/** Has the agent find the facts in one source. Keeps those that a second request and the source's own text confirm. */
export async function extractAndVerify(
  item: BrainLoadItem,
  profileText: string,
  { agent, clientName }: Pick<BrainLoadProfile, "agent" | "clientName">,
  agentCall: StructuredCall,
): Promise<Extraction> {
  const source = formatSourceForModel(item);
  const instructions = extractionPrompt(clientName, profileText);
  const { candidates } = await agentCall(agent, instructions, source, extractionSchema);
  const result: Extraction = { entries: [], refused: [], dropped: {}, outcomes: [] };
  if (candidates.length === 0) return result;

  const { results } = await agentCall(
    agent,
    verificationPrompt(clientName, profileText),
    `${source}\n\nCandidates:\n${JSON.stringify(candidates.map(forVerifier), null, 2)}`,
    verdictSchema,
  );
  const { kind, key, url, title, date } = item;
  const reference: SourceReference = { kind, key, url, title, date };
  const verify = verifierOf(item);
  for (const [index, candidate] of candidates.entries()) {
    // Results are matched by their index, not their position, so the agent may return them in
    // another order. A candidate without a result counts as "verifier-unsupported".
    const verdict = results.find((found) => found.index === index);
    // The local check comes first. A candidate that fails both is counted under the local reason,
    // such as "date-mismatch".
    const reason = verify(candidate) ?? verifierReason(verdict);
    if (!reason) {
      result.entries.push({ ...candidate, sources: [reference] });
      continue;
    }
    result.dropped[reason] = (result.dropped[reason] ?? 0) + 1;
    result.outcomes.push({ title: candidate.title, outcome: `dropped:${reason}` });
    result.refused.push({
      source: reference,
      reason,
      index: result.refused.length,
      ...(verdict?.aboutClient && { title: candidate.title, text: candidate.statement }),
    });
  }
  return result;
}

/**
 * Leaves out the date, which `verifierOf` compares itself, and the confidence. The index ties each
 * verdict to its candidate.
 */
function forVerifier(
  { kind, status, owner, title, statement, speakers, evidence }: Candidate,
  index: number,
) {
  return { index, kind, status, owner, title, statement, speakers, evidence };
}

type Verdict = { supported: boolean; aboutClient: boolean; speakerCorrect: boolean };

/**
 * Returns only the first problem: a candidate that is neither supported nor about the client gives
 * "verifier-unsupported".
 */
function verifierReason(verdict: Verdict | undefined): string | null {
  if (!verdict?.supported) return "verifier-unsupported";
  if (!verdict.aboutClient) return "not-about-client";
  return verdict.speakerCorrect ? null : "speaker-wrong";
}
