/*
 * Builds the part of the prompt that tells the agent which JSON to return. One table holds the
 * top-level keys with their shapes and hints, another holds the shape of each channel's entry.
 * `answerShape` walks the first table, leaves out keys tied to a channel that wasn't chosen, and
 * fills in `channels` from the second. The shapes are text for a model to read, so nothing here
 * checks an answer against them.
 */
import type { Channel } from "../../../../common/cowork/plans/marketing-plan.js";

/** The format in which the agent describes each channel. */
const CHANNEL_SHAPES: Record<Channel, string> = {
  social:
    '"social": { "strategy": string, "platforms": string[], "cadence": string, "samplePosts": string[], "imagePrompt": string }',
  paid: '"paid": { "strategy": string, "placements": string[], "budgetSplit": string, "imagePrompt": string }',
  email: '"email": { "strategy": string, "cadence": string, "campaigns": string[], "imagePrompt": string }',
  seo: '"seo": { "strategy": string, "targetKeywords": string[], "contentThemes": string[], "imagePrompt": string }',
};

interface Key {
  shape: string;
  /**
   * Follows the shape as a `//` remark on the same line, so a line break in it would cut the
   * remark in two.
   */
  guidance?: string;
  /** The key is only requested if the user chose this channel. */
  channel?: Channel;
}

/**
 * The prompt lists the keys in the order of these entries. A key added here is requested for every
 * plan unless it names a `channel`. The shape given for `channels` isn't used, because
 * `answerShape` builds that one from the chosen channels.
 */
const KEYS: Readonly<Record<string, Key>> = {
  title: { shape: "string" },
  executiveSummary: { shape: "string" },
  positioning: { shape: "string" },
  differentiators: {
    shape: "{ title: string, description: string }[]",
    guidance: "3 to 4 reasons to choose this business",
  },
  cta: {
    shape: "{ label: string }",
    guidance: 'the closing call to action, for example "Book a strategy call"',
  },
  personas: { shape: "{ name: string, description: string, needs: string }[]" },
  funnel: {
    shape: "{ stage: string, goal: string, content: string[], channels: string[], kpi: string }[]",
    guidance: "awareness, consideration, decision, and retention where relevant",
  },
  contentPillars: {
    shape:
      "{ name: string, description: string, channels: string[], formats: string[], cadence: string, sampleTitles: string[] }[]",
    guidance: "3 to 5 recurring content themes with concrete example titles",
  },
  sampleMaterials: {
    shape: "{ type: string, channel: string, headline: string, body: string }[]",
    guidance:
      "3 to 6 real example deliverables (a blog headline and hook, an e-mail subject and preview, a social caption, an ad concept), written as actual copy",
  },
  channels: { shape: "" },
  adNetworks: {
    shape:
      "{ network: string, objective: string, budget: string, formats: string[], targeting: string, sampleAd: { headline: string, body: string } }[]",
    guidance:
      "paid media broken out by network (Google Search, Meta, LinkedIn and the like), each with a real sample ad",
    channel: "paid",
  },
  keywordStrategy: {
    shape:
      "{ approach: string, clusters: { theme: string, intent: string, difficulty: string, keywords: string[] }[] }",
    guidance: "3 to 5 intent-based keyword clusters",
    channel: "seo",
  },
  blogPlan: {
    shape:
      "{ strategy: string, cadence: string, posts: { title: string, intent: string, targetKeyword: string }[] }",
    guidance: "4 to 8 concrete blog post titles",
    channel: "seo",
  },
  siteContent: {
    shape: "{ page: string, purpose: string, sections: string[] }[]",
    guidance: "key website pages and what each must do",
    channel: "seo",
  },
  contentCalendar: {
    shape: "{ period: string, theme: string, items: string[] }[]",
    guidance: "month by month, with concrete example posts and e-mails per period",
  },
  budget: {
    shape: "{ total: string, allocation: { channel: string, amount: string, rationale: string }[] }",
  },
  kpis: { shape: "{ metric: string, target: string }[]" },
  timeline: { shape: "{ phase: string, duration: string, milestones: string[] }[]" },
  heroImagePrompt: { shape: "string" },
};

/** Returns a line for each key of the answer, in an order that reads like a plan. */
export function answerShape(channels: readonly Channel[]): string[] {
  return Object.entries(KEYS).flatMap(([key, { shape, guidance, channel }]) => {
    // An empty array makes `flatMap` drop the key. With only `social` chosen, `adNetworks`,
    // `keywordStrategy`, `blogPlan` and `siteContent` disappear.
    if (channel && !channels.includes(channel)) return [];
    const value = key === "channels" ? channelShapes(channels) : shape;
    return [`"${key}": ${value}${guidance ? ` // ${guidance}` : ""}`];
  });
}

function channelShapes(channels: readonly Channel[]): string {
  // The key is requested even without channels, because `isPlan` in generate-plan.ts rejects an
  // answer whose `channels` isn't an object.
  if (channels.length === 0) return "{ /* no channels requested */ }";
  // Keeps the caller's order. Two or more channels spread this one entry over several lines of the
  // prompt.
  return `{ ${channels.map((channel) => CHANNEL_SHAPES[channel]).join(",\n")} }`;
}
