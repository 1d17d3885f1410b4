import type { Proposal } from "./proposal.js";

/** The channels of a plan, in the order in which they are shown. */
export const CHANNELS = ["social", "paid", "email", "seo"] as const;
export type Channel = (typeof CHANNELS)[number];

export interface ChannelPlan {
  strategy: string;
  imagePrompt: string;
  imageUrl?: string;
}

export interface ChannelPlans {
  social?: ChannelPlan & { platforms: string[]; cadence: string; samplePosts: string[] };
  paid?: ChannelPlan & { placements: string[]; budgetSplit: string };
  email?: ChannelPlan & { cadence: string; campaigns: string[] };
  seo?: ChannelPlan & { targetKeywords: string[]; contentThemes: string[] };
}

/** A plan as its agent writes it. Texts and lists that the agent left out are empty. */
export interface MarketingPlan {
  title: string;
  executiveSummary: string;
  positioning: string;
  differentiators: { title: string; description: string }[];
  /** The last button of the plan's pages. Agents usually leave its address empty. */
  cta: { label: string; url: string };
  personas: { name: string; description: string; needs: string }[];
  funnel: { stage: string; goal: string; content: string[]; channels: string[]; kpi: string }[];
  contentPillars: {
    name: string;
    description: string;
    channels: string[];
    formats: string[];
    cadence: string;
    sampleTitles: string[];
  }[];
  sampleMaterials: { type: string; channel: string; headline: string; body: string }[];
  /** Only the requested channels. */
  channels: ChannelPlans;
  adNetworks: {
    network: string;
    objective: string;
    budget: string;
    formats: string[];
    targeting: string;
    sampleAd: { headline: string; body: string };
  }[];
  keywordStrategy: {
    approach: string;
    clusters: { theme: string; intent: string; difficulty: string; keywords: string[] }[];
  };
  blogPlan: {
    strategy: string;
    cadence: string;
    posts: { title: string; intent: string; targetKeyword: string }[];
  };
  siteContent: { page: string; purpose: string; sections: string[] }[];
  contentCalendar: { period: string; theme: string; items: string[] }[];
  /** Absent if the plan has no budget. */
  budget?: { total: string; allocation: { channel: string; amount: string; rationale: string }[] };
  kpis: { metric: string; target: string }[];
  timeline: { phase: string; duration: string; milestones: string[] }[];
  heroImagePrompt: string;
}

export interface PlanPackage {
  name: string;
  price: string;
  summary: string;
}

/** Who made the plan for whom, shown at the top of the client's page. */
export interface PlanPortal {
  preparedFor: string;
  preparedByName?: string;
  preparedByTitle?: string;
  agency: string;
  contact?: string;
  clientLogoUrl?: string;
  /** "#" and three or six hexadecimal digits. */
  accent?: string;
  packages?: PlanPackage[];
}

export type MediaStatus = "generating" | "ready" | "failed";

export interface CreativeAsset {
  format: string;
  label: string;
  /** For example "300x250". */
  iabSize: string;
  url: string;
}

/** The pictures, films and pages that were made for a plan so far. All addresses are web addresses. */
export interface PlanMedia {
  imagesStatus?: MediaStatus;
  heroImageUrl?: string;
  /** The status of the films behind the first and the last slide. */
  assetStatus?: MediaStatus;
  heroVideoUrl?: string;
  heroPosterUrl?: string;
  closeVideoUrl?: string;
  closePosterUrl?: string;
  creativeStatus?: MediaStatus;
  creativeAssets: CreativeAsset[];
  radioScript: string;
  landingUrl?: string;
  /** The address that a user set for the last button. It is used instead of `cta.url`. */
  buttonUrl?: string;
  publishedUrl?: string;
  portalUrl?: string;
}

/** The output of a plan's item, as `readPlan` returns it. */
export interface PlanOutput extends MarketingPlan, PlanMedia {
  brand: string;
  portal?: PlanPortal;
  /** The proposal, with the texts that an agent polished. */
  proposal?: Proposal;
}
