import type { Proposal } from "./proposal.js";

/** The channels that a plan knows, in the order in which it shows them. */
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

/** What the agent writes, whole: a text that it left out is empty, and so is a list. */
export interface MarketingPlan {
  title: string;
  executiveSummary: string;
  positioning: string;
  differentiators: { title: string; description: string }[];
  /** The closing call to action. Its address is mostly missing. */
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
  /** Only those that were asked for. */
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
  /** Absent where the plan speaks of no money. */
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

/** Who made the plan for whom: the head of the client's page. */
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
  /** Such as "300x250". */
  iabSize: string;
  url: string;
}

/** What has become of a plan so far. Addresses of pictures, films and pages are those of web pages, or absent. */
export interface PlanMedia {
  imagesStatus?: MediaStatus;
  heroImageUrl?: string;
  /** Of the films behind the first and the last slide. */
  assetStatus?: MediaStatus;
  heroVideoUrl?: string;
  heroPosterUrl?: string;
  closeVideoUrl?: string;
  closePosterUrl?: string;
  creativeStatus?: MediaStatus;
  creativeAssets: CreativeAsset[];
  radioScript: string;
  landingUrl?: string;
  /** Where somebody wants the last button to lead. */
  buttonUrl?: string;
  publishedUrl?: string;
  portalUrl?: string;
}

/** The output of a plan's item, as `readPlan` gives it. */
export interface PlanOutput extends MarketingPlan, PlanMedia {
  brand: string;
  portal?: PlanPortal;
  /** The proposal as an agent has polished it. */
  proposal?: Proposal;
}
