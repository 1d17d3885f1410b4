/*
 * Asks Claude to rewrite a rough brand brief and returns three trimmed texts. A request first
 * loads the client's stored profile if a client is named, then builds a prompt from the input and
 * that profile, runs Claude once and parses what it prints. Prompt and parser share a contract:
 * the prompt asks for a JSON object with the keys that the parser reads, so a renamed key has to
 * change in both. The parser throws plain errors, which the calling function turns into an
 * RpcError.
 */
import { isObject, parseJson, textOf } from "../../../common/json.js";
import type { ClientBrand } from "../../../common/records/brand.js";
import { runClaudePrint } from "../../agents/agent/claude-print.js";
import { readPrintAnswer, withoutFence } from "../../agents/text-jobs/answer.js";
import { WRITING_MODEL } from "../../agents/text-jobs/enhance-cowork-prompt.js";
import { errorMessage } from "../../lib/log.js";
import { RpcError } from "../../lib/rpc-error.js";
import { requireCloud } from "../../store/cloud/require-cloud.js";
import type { CoworkContext } from "../context.js";
import { getBrandProfile } from "./client-brands.js";

export interface DesignBriefInput {
  buildType: string;
  domain?: string;
  brandDescription: string;
  brandVision: string;
  future?: string;
  competitors?: string[];
  clientSlug?: string;
}

export interface DesignBrief {
  brandDescription: string;
  brandVision: string;
  future: string;
}

/** Turns a rough brief into one that a designer can work with. */
export async function enhanceDesignBrief(
  ctx: Pick<CoworkContext, "getCloudConfig">,
  input: DesignBriefInput,
): Promise<DesignBrief> {
  // Stays outside the `try`, so a failed profile lookup reaches the caller as it was thrown and
  // isn't wrapped as an internal error. A missing or empty `clientSlug` skips the lookup, so such
  // a brief needs no cloud connection.
  const profile = input.clientSlug ? await getBrandProfile(requireCloud(ctx), input.clientSlug) : null;
  try {
    const prompt = designBriefPrompt(input, profile);
    const failure = "Failed to invoke claude for design brief enhancement";
    const stdout = await runClaudePrint(prompt, { model: WRITING_MODEL, failure });
    return parseDesignBrief(stdout);
  } catch (error) {
    const sentence = errorMessage(error) || "Failed to enhance the design brief.";
    throw new RpcError("INTERNAL_SERVER_ERROR", sentence);
  }
}

export function parseDesignBrief(stdout: string): DesignBrief {
  // Takes the answer's text out of the printed output and removes a code fence, since a model may
  // add one although the prompt forbids it.
  const result = withoutFence(readPrintAnswer(stdout).result);
  const brief = parseJson(result);
  // `undefined` can stand for unreadable text because JSON has no such value. Valid JSON of the
  // wrong kind, such as a list, is left to the object check below.
  if (brief === undefined) {
    const start = result.slice(0, 200);
    throw new Error(`Claude's design brief result is not valid JSON. First 200 chars: ${start}`);
  }
  if (!isObject(brief)) throw new Error("Claude's design brief result is not a JSON object");
  const brandDescription = trimmed(brief.brandDescription);
  const brandVision = trimmed(brief.brandVision);
  // Both texts are trimmed before this check, so an answer of mere spaces counts as missing.
  // `future` may be empty, because it is optional in the input too.
  if (!brandDescription || !brandVision) {
    throw new Error("Claude's design brief result is missing brandDescription or brandVision");
  }
  return { brandDescription, brandVision, future: trimmed(brief.future) };
}

const trimmed = (value: unknown) => textOf(value).trim();

export function designBriefPrompt(input: DesignBriefInput, profile: ClientBrand | null): string {
  const { buildType, domain, brandDescription, brandVision, future, competitors = [] } = input;
  // A missing or empty value makes its `&&` falsy, and the filter drops it. A profile with only a
  // tone gives one line. Without a profile the list is empty, and the prompt then leaves out the
  // heading as well.
  const known = [
    profile?.name && `- Brand name: ${profile.name}`,
    profile?.tone && `- Brand tone/voice: ${profile.tone}`,
    profile?.target_audience && `- Target audience: ${profile.target_audience}`,
  ].filter(Boolean);
  return [
    `You are a brand strategist sharpening a rough brand brief into a specific, differentiated design brief for a ${buildType} build. This brief will be handed to a design system (the dna skill) that generates a unique visual identity from it, so vague or generic language leads to a generic, forgettable design.`,
    "",
    "Current brand inputs:",
    `- Domain: ${domain?.trim() || "(none yet - new brand)"}`,
    `- Brand description: ${brandDescription}`,
    `- Brand vision: ${brandVision}`,
    ...(future ? [`- Future direction: ${future}`] : []),
    "Competitors to differentiate from:",
    ...(competitors.length > 0 ? competitors.map((one) => `- ${one}`) : ["(none provided)"]),
    ...(known.length > 0 ? ["", "Known brand profile (team-shared context, incorporate it):", ...known] : []),
    "",
    "Your job:",
    "1. Sharpen vague language into concrete, specific brand attributes: personality, positioning and visual direction cues that a designer can act on.",
    "2. Use the competitors for differentiation: what to avoid copying, and how this brand should stand out.",
    "3. Stay truthful to the inputs. Invent no facts, products, features, awards, history or claims that were not provided or clearly implied. Keep unclear things general instead of fabricating specifics.",
    "4. Make the result rich and specific enough for a design system to produce a unique, non-generic design.",
    "",
    "Return ONLY JSON with exactly the keys brandDescription, brandVision and future, each a plain string (not nested JSON). No Markdown code fences, and no commentary before or after.",
  ].join("\n");
}
