import { isObject } from "../../json.js";
import { looseRecord } from "../loose-values.js";

/** An agency's offer for a campaign. What nobody has given is the empty text or an empty list. */
export interface Proposal {
  /** Whom it is for. It is the title of the item as well. */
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

/** Null when there is none. Rows without a name are kept: somebody is just about to fill them. */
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
