/*
 * Writes the two prompts for the agent that drafts a marketing plan. The system prompt sets the
 * role, what is known about the client's brand, and the writing rules. The user prompt turns the
 * intake into labelled lines, then states the JSON to return and the rules for its content.
 * Optional values pass through `given`, which drops blank ones, so the agent sees no label without
 * a value.
 */
import { brandWritingRules } from "../../../../common/brand/writing-rules.js";
import { CHANNELS, type Channel } from "../../../../common/cowork/plans/marketing-plan.js";
import type { MarketingIntake } from "../../../../common/cowork/plans/schemas.js";
import { type OrgBrand, orgLabel } from "../../../../common/org-brand.js";
import type { ClientBrand } from "../../../../common/records/brand.js";
import { answerShape } from "./answer-shape.js";

export function planSystemPrompt(orgBrand: Readonly<OrgBrand>, profile: ClientBrand | null): string {
  const role = `You are a senior marketing strategist at ${orgLabel(orgBrand)}, building a full structured marketing plan. You have the marketing-plan skill available via the Skill tool; use it for the requested channels.`;
  // A missing profile gives an empty block, which is filtered out so that it leaves no extra blank
  // lines between the paragraphs.
  return [role, profileBlock(profile), brandWritingRules("document", { orgBrand })]
    .filter(Boolean)
    .join("\n\n");
}

function profileBlock(profile: ClientBrand | null): string {
  if (!profile) return "";
  // An empty list of competitors joins to an empty string, so `given` drops that line like any
  // other blank value.
  const lines = given([
    ["- Brand description", profile.description],
    ["- Brand vision", profile.vision],
    ["- Competitors", profile.competitors.join(", ")],
    ["- Future direction", profile.future],
    ["- Brand tone/voice", profile.tone],
    ["- Target audience", profile.target_audience],
  ]);
  // Without this, the heading would announce a profile and nothing would follow it.
  if (lines.length === 0) return "";
  return ["Known brand profile (team-shared context, incorporate it):", ...lines].join("\n");
}

export function planUserPrompt(intake: MarketingIntake, profile: ClientBrand | null): string {
  // The names, the answer's shape and the rules all use this one filtered list, so they can't
  // contradict each other about what was requested.
  const channels = requestedChannels(intake);
  const names = channels.join(", ") || "(none specified)";
  // Uses `||` because an audience of only spaces trims to an empty string, which must also fall
  // back to the profile.
  const audience = intake.audience?.trim() || profile?.target_audience || "(not specified)";
  return [
    `Business: ${intake.businessName}`,
    `Goals: ${intake.goals}`,
    `Audience: ${audience}`,
    `Requested channels: ${names}`,
    ...given([
      ["Budget", intake.budget],
      ["Timeline", intake.timeline],
      ["Additional notes", intake.notes],
    ]),
    ...campaignBrief(intake),
    `Build a full marketing plan covering ONLY the requested channels above (${names}). Do not include channels that were not requested.`,
    "Return a single JSON object with EXACTLY these keys:",
    ...answerShape(channels),
    ...answerRules(channels),
    "Return ONLY the JSON object, no markdown fences, no preamble.",
  ].join("\n");
}

/** Returns the chosen channels that a plan can contain, in the order in which the user chose them. */
function requestedChannels({ channels }: MarketingIntake): Channel[] {
  // The set keeps the first of any duplicates, and a name that isn't in `CHANNELS` becomes
  // undefined and is dropped below. For example, `["seo", "radio", "seo"]` gives `["seo"]`.
  const known = [...new Set(channels)].map((name) => CHANNELS.find((channel) => channel === name));
  return known.filter((channel) => channel !== undefined);
}

function campaignBrief(intake: MarketingIntake): string[] {
  const { preparedByName, preparedByTitle, packages = [] } = intake;
  const offers = packages.map(({ name, price, summary }) => `${name} (${price}) - ${summary}`);
  // "Prepared by" depends on the name: "Kim" and "Lead" give "Kim, Lead", but a title without a
  // name gives no line.
  const lines = given([
    ["The offer", intake.offer],
    ["Hero metric (lead number)", intake.heroMetric],
    ["Key claim", intake.keyClaim],
    ["Market/region", intake.region],
    ["Locations", intake.locations?.join(", ")],
    ["Competitors", intake.competitors?.join(", ")],
    ["Packages", offers.join("; ")],
    ["A la carte options", intake.aLaCarte?.join(", ")],
    ["Campaign dates", intake.campaignDates],
    ["Prepared by", preparedByName?.trim() && [preparedByName, preparedByTitle].filter(Boolean).join(", ")],
    ["Required disclosures", intake.disclosures],
  ]);
  if (lines.length === 0) return [];
  return ["Campaign brief (use this specific context; do not invent conflicting details):", ...lines];
}

/**
 * Returns "label: value" with the value trimmed, and skips values that are null, undefined or only
 * spaces.
 */
function given(lines: readonly [string, string | null | undefined][]): string[] {
  return lines.flatMap(([label, value]) => (value?.trim() ? [`${label}: ${value.trim()}`] : []));
}

const PICTURE =
  "a vivid, concrete description of scene, style and mood for an image generator, with no text overlays or embedded copy";

/**
 * The rules for `paid` and `seo` mention keys that `answerShape` requests under the same
 * conditions. If a key moves to another channel there, its rule must move here too, or the agent
 * is told about a key it wasn't asked for.
 */
function answerRules(channels: readonly Channel[]): string[] {
  return [
    'The "channels" object holds a key only for each requested channel, in exactly the shape given above.',
    ...(channels.includes("paid")
      ? [
          '"adNetworks" breaks the paid budget out network by network, and names only real networks that fit the audience.',
        ]
      : []),
    ...(channels.includes("seo")
      ? [
          '"keywordStrategy", "blogPlan" and "siteContent" are concrete and specific to this business, not generic.',
        ]
      : []),
    '"sampleMaterials" holds example copy of finished quality, in the voice of the brand.',
    `The "imagePrompt" of each requested channel is a concept image prompt for the creative of that channel: ${PICTURE}.`,
    `"heroImagePrompt" is a brand-aligned prompt for a hero marketing image: ${PICTURE}.`,
  ];
}
