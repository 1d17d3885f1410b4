/*
 * Sends the prose fields of a proposal to Claude in one prompt and puts the answer back into the
 * draft. The printed answer must parse as a JSON object, otherwise an error ends the run. From
 * that object a lookup function picks, field by field, the rewrite or the user's own text, so a
 * missing key leaves that one field as it was.
 */
import { brandWritingRules } from "../../../../common/brand/writing-rules.js";
import { type Proposal, withWording } from "../../../../common/cowork/plans/proposal.js";
import { isObject, parseJson } from "../../../../common/json.js";
import { orgLabel } from "../../../../common/org-brand.js";
import { runClaudePrint } from "../../../agents/agent/claude-print.js";
import { readPrintAnswer, withoutFence } from "../../../agents/text-jobs/answer.js";
import { WRITING_MODEL } from "../../../agents/text-jobs/enhance-cowork-prompt.js";
import { currentBrand } from "../../../store/brand/current-brand.js";

/** Lets an agent rewrite the prose of a proposal. Everything else stays as the user typed it. */
export async function enhanceProposalNarratives(draft: Proposal): Promise<Proposal> {
  const { overview, market, strategy, creative } = draft;
  const failure = "Failed to invoke claude for proposal enhancement";
  const stdout = await runClaudePrint(narrativePrompt(draft), { model: WRITING_MODEL, failure });
  const rewritten = readRewrites(readPrintAnswer(stdout).result);
  // These keys must match the last line of the prompt. A key spelled differently finds no rewrite,
  // and the field silently keeps its draft. The creative text is `approach` in the draft but
  // `creativeNarrative` in the answer.
  return withWording(draft, {
    overview: rewritten("overviewNarrative", overview.narrative),
    market: rewritten("marketNarrative", market.narrative),
    strategy: rewritten("strategyNarrative", strategy.narrative),
    creative: rewritten("creativeNarrative", creative.approach),
  });
}

function readRewrites(result: string): (key: string, draft: string) => string {
  const text = withoutFence(result);
  const answer = parseJson(text);
  // JSON has no `undefined`, so this value can't be a parsed answer. A valid `null` or a bare
  // string goes on to the object check below.
  if (answer === undefined) {
    throw new Error(
      `Claude's proposal enhancement result is not valid JSON. First 200 chars: ${text.slice(0, 200)}`,
    );
  }
  if (!isObject(answer)) throw new Error("Claude's proposal enhancement result is not a JSON object");
  return (key, draft) => {
    const rewrite = answer[key];
    // If the user typed nothing here, ignore the agent's text, because the agent has invented it.
    if (!draft.trim() || typeof rewrite !== "string") return draft;
    // A blank rewrite counts as none: "  " gives the draft back, untrimmed, whereas " Bold plan. "
    // becomes "Bold plan."
    return rewrite.trim() || draft;
  };
}

/**
 * Empty fields are still listed, as "(none provided)", and rule 4 tells the agent to omit their
 * keys.
 */
function narrativePrompt({ overview, market, strategy, creative }: Proposal): string {
  const orgBrand = currentBrand();
  const line = (name: string, text: string) => `- ${name}: ${text.trim() || "(none provided)"}`;
  return `You are a marketing strategist. You turn rough notes for an agency proposal into polished, confident, on-brand, client-facing copy for a proposal document.

Current rough narratives:
${line("Overview narrative", overview.narrative)}
${line("Market narrative", market.narrative)}
${line("Strategy narrative", strategy.narrative)}
${line("Creative approach", creative.approach)}

1. Rewrite each narrative into confident, polished, client-ready prose.
2. Stay truthful. Invent no facts, numbers, competitor data, addresses or claims.
3. Rewrite prose only. Never change, add or restate a table, number, price, date or factual value.
4. Omit the key of an empty narrative.
5. Follow the writing rules below, which govern how a deliverable from ${orgLabel(orgBrand)} reads.

${brandWritingRules("document", { orgBrand })}

Return ONLY JSON with these exact keys (include only the ones you rewrote): "overviewNarrative", "marketNarrative", "strategyNarrative", "creativeNarrative". No markdown fences.`;
}
