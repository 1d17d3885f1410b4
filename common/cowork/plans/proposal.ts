import { isObject } from "../../json.js";
import { looseRecord } from "../loose-values.js";

/** An agency's offer for a campaign. Missing texts and lists are empty. */
export interface Proposal {
  /** The client that the proposal is for. Also the item's title. */
  client: string;
  overview: {
    promotion: string;
    eligibility: string;
    locations: string[];
    launchDate: string;
    promotionalWindow: string;
    narrative: string;
  };
  market: {
    narrative: string;
    competitors: { name: string; term: string; rate: string; min: string; notes: string }[];
  };
  audience: { segments: { name: string; description: string; why: string }[] };
  packages: { name: string; price: string; summary: string; inclusions: string[] }[];
  aLaCarte: { name: string; price: string; description: string }[];
  timelines: { phase: string; dates: string; milestones: string[] }[];
  strategy: {
    narrative: string;
    channels: { channel: string; role: string; budget: string; kpi: string }[];
  };
  creative: { approach: string };
}

const TEXTS = ["overview", "market", "strategy", "creative"] as const;

/** The texts that an agent polishes. Everything else is a fact, which only the user changes. */
export type ProposalWording = Readonly<Record<(typeof TEXTS)[number], string>>;

export function wordingOf({ overview, market, strategy, creative }: Proposal): ProposalWording {
  return {
    overview: overview.narrative,
    market: market.narrative,
    strategy: strategy.narrative,
    creative: creative.approach,
  };
}

export function withWording(proposal: Proposal, wording: ProposalWording): Proposal {
  const { overview, market, strategy } = proposal;
  return {
    ...proposal,
    overview: { ...overview, narrative: wording.overview },
    market: { ...market, narrative: wording.market },
    strategy: { ...strategy, narrative: wording.strategy },
    creative: { approach: wording.creative },
  };
}

/**
 * Returns what the client gets: the latest facts with the polished texts. A text that was never polished stays as the
 * user typed it, and one that the user deleted is left out.
 */
export function offeredProposal(draft: Proposal, polished: Proposal): Proposal {
  const [typed, words] = [wordingOf(draft), wordingOf(polished)];
  const offered = (name: keyof ProposalWording) => typed[name].trim() && (words[name] || typed[name]);
  return withWording(draft, {
    overview: offered("overview"),
    market: offered("market"),
    strategy: offered("strategy"),
    creative: offered("creative"),
  });
}

/**
 * Checks whether the user has changed texts since an agent polished them. Returns "former" if a polished text was
 * changed, "added" if there are only new texts, and null if nothing has changed. `polishedFrom` has the texts that were
 * sent to be polished. Without it, returns null as well.
 */
export function unpolishedWording(draft: Proposal, polishedFrom: unknown): "former" | "added" | null {
  if (!isObject(polishedFrom)) return null;
  const typed = wordingOf(draft);
  const before = looseRecord(polishedFrom, "overview");
  const changed = TEXTS.filter((name) => {
    const text = typed[name].trim();
    return text && text !== before.text(name).trim();
  });
  if (changed.length === 0) return null;
  return changed.some((name) => before.text(name).trim()) ? "former" : "added";
}

/**
 * Reads a stored proposal. Null if there is none. Keeps rows without a name, because the user may be about to fill them
 * in.
 */
export function readProposal(stored: unknown): Proposal | null {
  if (!isObject(stored)) return null;
  const draft = looseRecord(stored, "overview");
  const overview = draft.record("overview", "narrative");
  const market = draft.record("market", "narrative");
  const strategy = draft.record("strategy", "narrative");
  return {
    client: draft.text("client"),
    overview: {
      promotion: overview.text("promotion"),
      eligibility: overview.text("eligibility"),
      locations: overview.texts("locations"),
      launchDate: overview.text("launchDate"),
      promotionalWindow: overview.text("promotionalWindow"),
      narrative: overview.text("narrative"),
    },
    market: {
      narrative: market.text("narrative"),
      competitors: market.list("competitors").map((entry) => {
        const { text } = looseRecord(entry, "name");
        return {
          name: text("name"),
          term: text("term"),
          rate: text("rate"),
          min: text("min"),
          notes: text("notes"),
        };
      }),
    },
    audience: {
      segments: draft
        .record("audience", "segments")
        .list("segments")
        .map((entry) => {
          const { text } = looseRecord(entry, "name");
          return { name: text("name"), description: text("description"), why: text("why") };
        }),
    },
    packages: draft.list("packages").map((entry) => {
      const { text, texts } = looseRecord(entry, "name");
      return {
        name: text("name"),
        price: text("price"),
        summary: text("summary"),
        inclusions: texts("inclusions"),
      };
    }),
    aLaCarte: draft.list("aLaCarte").map((entry) => {
      const { text } = looseRecord(entry, "name");
      return { name: text("name"), price: text("price"), description: text("description") };
    }),
    timelines: draft.list("timelines").map((entry) => {
      const { text, texts } = looseRecord(entry, "phase");
      return { phase: text("phase"), dates: text("dates"), milestones: texts("milestones") };
    }),
    strategy: {
      narrative: strategy.text("narrative"),
      channels: strategy.list("channels").map((entry) => {
        const { text } = looseRecord(entry, "channel");
        return { channel: text("channel"), role: text("role"), budget: text("budget"), kpi: text("kpi") };
      }),
    },
    creative: { approach: draft.record("creative", "approach").text("approach") },
  };
}
