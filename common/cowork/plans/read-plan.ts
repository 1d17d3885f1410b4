/*
 * Turns the unchecked output of an item into a plan whose texts and lists can be used without
 * further checks. `readPlan` wraps the output in a loose record and hands that to separate readers
 * for the words, the media and the portal, then merges their results into one flat object. The
 * readers share no state and change nothing in the input. Optional parts such as the budget, a
 * channel or the portal come back undefined when nothing was stored for them, so pages can leave
 * out their sections. `hasPlan` looks at the raw output instead, to tell a plan from a proposal.
 */
import { isObject, type JsonObject } from "../../json.js";
import { linkAddress, webAddress } from "../../web-address.js";
import { type LooseRecord, looseRecord } from "../loose-values.js";
import type {
  ChannelPlan,
  ChannelPlans,
  CreativeAsset,
  MarketingPlan,
  MediaStatus,
  PlanMedia,
  PlanOutput,
  PlanPortal,
} from "./marketing-plan.js";
import { readProposal } from "./proposal.js";

/**
 * Returns the output of a plan's item with all its fields, whatever the agent wrote. Everything that shows a plan must
 * use this, because the agent's output is stored unchecked.
 */
export function readPlan(output: unknown): PlanOutput {
  // The second argument names the field that receives a plain text found where a record was
  // expected. Each reader below picks the field that such a text most likely stands for.
  const plan = looseRecord(output, "title");
  // Null when no proposal is stored. Spreading null adds nothing, so the key is then absent from
  // the result.
  const proposal = readProposal(plan.value("proposal"));
  return {
    ...readWords(plan),
    ...readMedia(plan),
    brand: plan.text("brand"),
    portal: readPortal(plan),
    ...(proposal && { proposal }),
  };
}

/** Whether an item's output contains a marketing plan, and not only a proposal. */
export function hasPlan(output: unknown): output is JsonObject {
  // Call this with the stored output, not with the result of `readPlan`, which has a text for
  // `positioning` even if the input was empty. An empty `positioning` still counts as a plan.
  return isObject(output) && typeof output.positioning === "string";
}

function readWords(plan: LooseRecord): MarketingPlan {
  // A nested record that is missing or null still yields a reader with empty texts and lists. For
  // example, `keywordStrategy: null` becomes an empty approach and no clusters, so no null checks
  // are needed below.
  const cta = plan.record("cta", "label");
  const keywords = plan.record("keywordStrategy", "approach");
  const blog = plan.record("blogPlan", "strategy");
  return {
    title: plan.text("title"),
    executiveSummary: plan.text("executiveSummary"),
    positioning: plan.text("positioning"),
    differentiators: plan.list("differentiators").map((entry) => {
      const { text } = looseRecord(entry, "title");
      return { title: text("title"), description: text("description") };
    }),
    cta: { label: cta.text("label"), url: cta.text("url") },
    personas: plan.list("personas").map((entry) => {
      const { text } = looseRecord(entry, "name");
      return { name: text("name"), description: text("description"), needs: text("needs") };
    }),
    funnel: plan.list("funnel").map((entry) => {
      const { text, texts } = looseRecord(entry, "stage");
      return {
        stage: text("stage"),
        goal: text("goal"),
        content: texts("content"),
        channels: texts("channels"),
        kpi: text("kpi"),
      };
    }),
    contentPillars: plan.list("contentPillars").map((entry) => {
      const { text, texts } = looseRecord(entry, "name");
      return {
        name: text("name"),
        description: text("description"),
        channels: texts("channels"),
        formats: texts("formats"),
        cadence: text("cadence"),
        sampleTitles: texts("sampleTitles"),
      };
    }),
    sampleMaterials: plan.list("sampleMaterials").map((entry) => {
      // A sample that is only a text is its body, not its headline.
      const { text } = looseRecord(entry, "body");
      return { type: text("type"), channel: text("channel"), headline: text("headline"), body: text("body") };
    }),
    channels: readChannels(plan.record("channels", "")),
    adNetworks: plan.list("adNetworks").map((entry) => {
      // These functions are used detached from their record, so they must keep working without
      // `this`.
      const { text, texts, record } = looseRecord(entry, "network");
      const ad = record("sampleAd", "headline");
      return {
        network: text("network"),
        objective: text("objective"),
        budget: text("budget"),
        formats: texts("formats"),
        targeting: text("targeting"),
        sampleAd: { headline: ad.text("headline"), body: ad.text("body") },
      };
    }),
    keywordStrategy: {
      approach: keywords.text("approach"),
      clusters: keywords.list("clusters").map((entry) => {
        const { text, texts } = looseRecord(entry, "theme");
        return {
          theme: text("theme"),
          intent: text("intent"),
          difficulty: text("difficulty"),
          keywords: texts("keywords"),
        };
      }),
    },
    blogPlan: {
      strategy: blog.text("strategy"),
      cadence: blog.text("cadence"),
      posts: blog.list("posts").map((entry) => {
        const { text } = looseRecord(entry, "title");
        return { title: text("title"), intent: text("intent"), targetKeyword: text("targetKeyword") };
      }),
    },
    siteContent: plan.list("siteContent").map((entry) => {
      const { text, texts } = looseRecord(entry, "page");
      return { page: text("page"), purpose: text("purpose"), sections: texts("sections") };
    }),
    contentCalendar: plan.list("contentCalendar").map((entry) => {
      const { text, texts } = looseRecord(entry, "theme");
      return { period: text("period"), theme: text("theme"), items: texts("items") };
    }),
    ...(plan.list("budget").length > 0 && { budget: readBudget(plan.record("budget", "total")) }),
    kpis: plan.list("kpis").map((entry) => {
      // A bare entry such as "10 calls" is kept as the target, with an empty metric.
      const { text } = looseRecord(entry, "target");
      return { metric: text("metric"), target: text("target") };
    }),
    timeline: plan.list("timeline").map((entry) => {
      const { text, texts } = looseRecord(entry, "phase");
      return { phase: text("phase"), duration: text("duration"), milestones: texts("milestones") };
    }),
    heroImagePrompt: plan.text("heroImagePrompt"),
  };
}

/**
 * Runs only if something is stored for the budget, which keeps `budget` absent otherwise. A budget
 * written as "$10k" gives that total and an empty allocation.
 */
function readBudget({ text, list }: LooseRecord): MarketingPlan["budget"] {
  const allocation = list("allocation").map((entry) => {
    const row = looseRecord(entry, "channel");
    return { channel: row.text("channel"), amount: row.text("amount"), rationale: row.text("rationale") };
  });
  return { total: text("total"), allocation };
}

function readChannels(channels: LooseRecord): ChannelPlans {
  // Reads the fields that all channels share and lets `more` add those of one channel. `More` is
  // inferred from each callback, so the compiler checks every channel against its own type in
  // `ChannelPlans`.
  const read = <More>(
    channel: string,
    more: (fields: LooseRecord) => More,
  ): (ChannelPlan & More) | undefined => {
    // Reading the channel as a list is a test for presence: a single record or text counts as one
    // entry, and null as none. Without this, `record` would turn a channel that nobody requested
    // into an empty one.
    if (channels.list(channel).length === 0) return undefined;
    const fields = channels.record(channel, "strategy");
    const imageUrl = webAddress(fields.value("imageUrl"));
    const { text } = fields;
    return {
      strategy: text("strategy"),
      imagePrompt: text("imagePrompt"),
      ...(imageUrl && { imageUrl }),
      ...more(fields),
    };
  };
  // All four keys exist in the result, even for absent channels. Test a channel's value, not
  // whether its key is there.
  return {
    social: read("social", ({ text, texts }) => ({
      platforms: texts("platforms"),
      cadence: text("cadence"),
      samplePosts: texts("samplePosts"),
    })),
    paid: read("paid", ({ text, texts }) => ({
      placements: texts("placements"),
      budgetSplit: text("budgetSplit"),
    })),
    email: read("email", ({ text, texts }) => ({ cadence: text("cadence"), campaigns: texts("campaigns") })),
    seo: read("seo", ({ texts }) => ({
      targetKeywords: texts("targetKeywords"),
      contentThemes: texts("contentThemes"),
    })),
  };
}

function readMedia({ text, list, value }: LooseRecord): PlanMedia {
  // Takes the raw value, not its text, and gives undefined for anything but a web address.
  // `buttonUrl` is the exception below, as it goes through `linkAddress`.
  const address = (key: string) => webAddress(value(key));
  return {
    imagesStatus: mediaStatus(value("imagesStatus")),
    heroImageUrl: address("heroImageUrl"),
    assetStatus: mediaStatus(value("assetStatus")),
    heroVideoUrl: address("heroVideoUrl"),
    heroPosterUrl: address("heroPosterUrl"),
    closeVideoUrl: address("closeVideoUrl"),
    closePosterUrl: address("closePosterUrl"),
    creativeStatus: mediaStatus(value("creativeStatus")),
    creativeAssets: list("creativeAssets").flatMap((entry): CreativeAsset[] => {
      const asset = looseRecord(entry, "url");
      const url = webAddress(asset.value("url"));
      // An asset without a usable address has nothing to show, so the empty list makes `flatMap`
      // drop it. Of "blob:x" and an https address, only the second remains.
      if (!url) return [];
      return [
        { format: asset.text("format"), label: asset.text("label"), iabSize: asset.text("iabSize"), url },
      ];
    }),
    radioScript: text("radioScript"),
    landingUrl: address("landingUrl"),
    buttonUrl: linkAddress(value("buttonUrl")),
    publishedUrl: address("publishedUrl"),
    portalUrl: address("portalUrl"),
  };
}

function mediaStatus(value: unknown): MediaStatus | undefined {
  // Compares exactly, so "Ready" or any unknown status becomes undefined.
  return value === "generating" || value === "ready" || value === "failed" ? value : undefined;
}

/**
 * The anchors make the whole value count: "#fff" and "#A1B2C3" match, while "#ffff" and "red;}"
 * don't. Don't add the `g` flag, because `test` would then remember its position between calls.
 */
const HEX_COLOR = /^#(?:[0-9a-f]{3}|[0-9a-f]{6})$/i;

/** Returns the value if it is a colour that is safe in a style sheet, or else undefined. */
export function hexColor(value: unknown): string | undefined {
  // The type check must come first, because `test` converts its argument to text and would accept
  // the list ["#fff"].
  return typeof value === "string" && HEX_COLOR.test(value) ? value : undefined;
}

function readPortal(plan: LooseRecord): PlanPortal | undefined {
  // Keeps the portal undefined for plans that have none, instead of returning one with empty
  // names.
  if (plan.list("portal").length === 0) return undefined;
  const { text, list, value } = plan.record("portal", "preparedFor");
  const packages = list("packages").map((entry) => {
    const row = looseRecord(entry, "name");
    return { name: row.text("name"), price: row.text("price"), summary: row.text("summary") };
  });
  // `text` gives an empty text for a missing field. The optional fields turn that into undefined,
  // while `preparedFor` and `agency` are required and stay empty.
  return {
    preparedFor: text("preparedFor"),
    preparedByName: text("preparedByName") || undefined,
    preparedByTitle: text("preparedByTitle") || undefined,
    agency: text("agency"),
    contact: text("contact") || undefined,
    clientLogoUrl: webAddress(value("clientLogoUrl")),
    accent: hexColor(value("accent")),
    ...(packages.length > 0 && { packages }),
  };
}
