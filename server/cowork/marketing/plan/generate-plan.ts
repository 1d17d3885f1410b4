import type { MarketingIntake } from "../../../../common/cowork/plans/schemas.js";
import { isObject, type JsonObject } from "../../../../common/json.js";
import type { ClientBrand } from "../../../../common/records/brand.js";
import { answerOf, claudeAnswer } from "../../../agents/agent/claude-answer.js";
import { extractJson, runHeadlessClaude } from "../../../agents/agent/headless-claude.js";
import { WRITING_MODEL } from "../../../agents/text-jobs/enhance-cowork-prompt.js";
import { log } from "../../../lib/log.js";
import { currentBrand } from "../../../store/brand/current-brand.js";
import { skillRunOptions } from "../../chips/skills/run-options.js";
import type { CoworkContext } from "../../context.js";
import { planSystemPrompt, planUserPrompt } from "./plan-prompt.js";
import { portalRecord } from "./portal-record.js";

const ATTEMPTS = 3;
const ATTEMPT_LIMIT_MS = 240_000;

/**
 * Lets an agent write a plan. Null if it didn't return one, or if the server is stopping. Throws if the agent can't
 * answer.
 */
export async function generateMarketingPlan(
  ctx: Pick<CoworkContext, "config" | "isClosing">,
  intake: MarketingIntake,
  profile: ClientBrand | null,
): Promise<JsonObject | null> {
  const { system, cwd } = await skillRunOptions(ctx.config, planSystemPrompt(currentBrand(), profile), []);
  const prompt = planUserPrompt(intake, profile);
  // Stop trying if the server is stopping, because it would have to end the next agent as well.
  for (let attempt = 1; attempt <= ATTEMPTS && !ctx.isClosing; attempt += 1) {
    const run = await runHeadlessClaude(system, prompt, ATTEMPT_LIMIT_MS, {
      extraArgs: ["--model", WRITING_MODEL],
      ...(cwd && { cwd, appSkills: true }),
    });
    if (ctx.isClosing) return null;
    const end = claudeAnswer(run);
    if (end.reason !== undefined && !end.isOwnWords && attempt < ATTEMPTS) {
      log("coworker.generateMarketingPlan", `no answer (attempt ${attempt}): ${end.reason}`, "error");
      continue;
    }
    // This throws if the agent refuses, for example because a limit is reached. Trying again wouldn't help.
    const plan = extractJson(answerOf(run));
    if (isPlan(plan)) return completed(plan, intake);
    log("coworker.generateMarketingPlan", `unparseable plan JSON (attempt ${attempt})`, "error");
  }
  return null;
}

type Answer = JsonObject & { channels: JsonObject };

function isPlan(answer: JsonObject | null): answer is Answer {
  if (!answer) return false;
  const { title, positioning, channels } = answer;
  return typeof title === "string" && typeof positioning === "string" && isObject(channels);
}

/**
 * Values that are added to the plan later. If the agent's answer contained them, the client would see things that
 * nobody has created.
 */
const NOT_THE_AGENTS = [
  ...["portal", "presentation", "proposal", "proposalDraft", "polishedFrom", "landingUrl", "radioScript"],
  ...["imagesStatus", "heroImageUrl", "assetStatus", "creativeStatus", "creativeAssets"],
  ...["heroVideoUrl", "heroPosterUrl", "closeVideoUrl", "closePosterUrl"],
  ...["publishSlug", "publishedUrl", "portalSlug", "portalUrl", "publishedProposal"],
];

function completed(answer: Answer, intake: MarketingIntake): JsonObject {
  const portal = portalRecord(intake);
  const channels = Object.entries(answer.channels).map(([channel, plan]) => [
    channel,
    isObject(plan) ? without(["imageUrl"], plan) : plan,
  ]);
  return {
    ...without(NOT_THE_AGENTS, answer),
    channels: Object.fromEntries(channels),
    brand: answer.brand || intake.businessName,
    ...(portal && { portal }),
  };
}

function without(keys: readonly string[], record: JsonObject): JsonObject {
  return Object.fromEntries(Object.entries(record).filter(([key]) => !keys.includes(key)));
}
