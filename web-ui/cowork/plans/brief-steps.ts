/*
 * Holds the steps of the marketing plan brief and the choices for its channels and ad formats as
 * plain data. `BriefStepFields` picks a step by its position and draws a field for each row, in
 * the order given here. The keys are checked against `MarketingIntake`, so a misspelt or removed
 * field is a type error. Channels, ad formats and packages aren't typed as text, so they have no
 * rows and are drawn by controls of their own.
 */
import type { MarketingIntake } from "../../../common/cowork/plans/schemas.js";

/** The fields that are typed as one text. Lists have one entry per line. */
export type BriefField = Exclude<keyof MarketingIntake, "channels" | "packages" | "adFormats">;

export interface BriefFieldRow {
  /**
   * The name under which the text is read from the brief and written to the draft. Two rows with
   * the same key would edit the same text, and within one step they would also clash as React
   * keys.
   */
  key: BriefField;
  /**
   * "(optional)" is just part of the text. Nothing in a row marks its field as required.
   */
  label: string;
  /**
   * Required even where it has no use, so the launch date passes an empty text.
   */
  placeholder: string;
  /** The height of a field for a long text, in lines. Without it, the field has only one line. */
  rows?: number;
  /**
   * Has no effect together with `rows`, because a text area gets no type.
   */
  type?: "date";
}

export interface BriefStep {
  /**
   * More than a heading: `BriefStepFields` compares it with fixed texts to add the client picker,
   * the packages and the switches. Change such a title in both places.
   */
  title: string;
  /** A short text at the top of the step. */
  intro?: string;
  /**
   * Drawn below the step's own control, except that the ad formats come after them.
   */
  fields: readonly BriefFieldRow[];
}

/**
 * A step is addressed by its index, so "Brand" is 0, "Packages" is 5 and "Details" is 9; inserting
 * a step shifts all those after it. The types don't check that the table is complete: a new text
 * field in `MarketingIntake` compiles without a row here, but then no step draws an input for it.
 * `clientSlug` has no row because the picker in the "Brand" step sets it.
 */
export const MARKETING_PLAN_STEPS: readonly BriefStep[] = [
  {
    title: "Brand",
    fields: [{ key: "businessName", label: "Business name", placeholder: "e.g. Acme Project Management" }],
  },
  {
    title: "Goals & audience",
    fields: [
      {
        key: "goals",
        label: "Goals",
        placeholder: "e.g. Grow trial signups 30% in 90 days on a $10k budget",
        rows: 4,
      },
      { key: "audience", label: "Audience (optional)", placeholder: "e.g. SMB operations managers" },
    ],
  },
  {
    title: "Client identity",
    intro: "Details for a client-facing plan. Skip anything you don't have yet.",
    fields: [
      {
        key: "clientLegalName",
        label: "Client legal name (optional)",
        placeholder: "e.g. Acme Project Management, LLC",
      },
      {
        key: "clientLogoUrl",
        label: "Client logo URL (optional)",
        placeholder: "https://acme.example/logo.png",
      },
      { key: "clientAccent", label: "Accent color (optional)", placeholder: "e.g. #0057FF" },
      { key: "clientWebsite", label: "Client website (optional)", placeholder: "https://acme.example" },
      { key: "industry", label: "Industry (optional)", placeholder: "e.g. Home services" },
    ],
  },
  {
    title: "The offer",
    fields: [
      {
        key: "offer",
        label: "Offer (optional)",
        placeholder: "What is the client actually selling in this campaign?",
        rows: 3,
      },
      {
        key: "heroMetric",
        label: "Hero metric (optional)",
        placeholder: "e.g. 40% more qualified leads",
      },
      {
        key: "keyClaim",
        label: "Key claim (optional)",
        placeholder: "e.g. The only local agency with a written ROI guarantee",
      },
      {
        key: "disclosures",
        label: "Disclosures (optional)",
        placeholder: "Legal or compliance small print the plan needs to carry",
        rows: 2,
      },
    ],
  },
  {
    title: "Market",
    fields: [
      { key: "region", label: "Region (optional)", placeholder: "e.g. Greater Phoenix metro" },
      {
        key: "locations",
        label: "Locations (optional, one per line)",
        placeholder: "e.g. Phoenix, AZ",
        rows: 3,
      },
      {
        key: "competitors",
        label: "Competitors (optional, one per line)",
        placeholder: "https://rival.example",
        rows: 3,
      },
    ],
  },
  {
    title: "Packages",
    fields: [
      {
        key: "aLaCarte",
        label: "A la carte add-ons (optional, one per line)",
        placeholder: "e.g. Extra landing page build, $750",
        rows: 3,
      },
    ],
  },
  {
    title: "Timeline",
    fields: [
      { key: "launchDate", label: "Launch date (optional)", placeholder: "", type: "date" },
      {
        key: "campaignDates",
        label: "Campaign dates (optional)",
        placeholder: "e.g. Sept 1 through Nov 30",
      },
      { key: "timeline", label: "Overall timeline (optional)", placeholder: "e.g. 90 days" },
    ],
  },
  {
    title: "Channels & creative",
    intro: "Pick at least one channel to build the plan around.",
    fields: [
      {
        key: "creativeTone",
        label: "Creative tone (optional)",
        placeholder: "e.g. Confident and plainspoken, no jargon",
      },
    ],
  },
  {
    title: "People",
    fields: [
      { key: "preparedByName", label: "Prepared by, name (optional)", placeholder: "e.g. Dana Whitlock" },
      {
        key: "preparedByTitle",
        label: "Prepared by, title (optional)",
        placeholder: "e.g. Account Strategist",
      },
      {
        key: "clientContact",
        label: "Client contact (optional)",
        placeholder: "e.g. Sam Okafor, Marketing Director",
      },
      { key: "approver", label: "Approver (optional)", placeholder: "e.g. Lee Marsh, Owner" },
    ],
  },
  {
    title: "Details",
    fields: [
      { key: "budget", label: "Budget (optional)", placeholder: "e.g. $10,000" },
      {
        key: "notes",
        label: "Notes (optional)",
        placeholder: "Anything else the plan should account for",
        rows: 3,
      },
    ],
  },
];

interface PlanChoice {
  /**
   * The value that the brief keeps. A label can be reworded freely, but after a change of id, a
   * brief that holds the old one would show the switch as off.
   */
  id: string;
  label: string;
  hint: string;
}

/**
 * The chosen ids are kept in the brief's `channels`. `Switches` also takes the type of its choices
 * from this list.
 */
export const PLAN_CHANNELS: readonly PlanChoice[] = [
  { id: "social", label: "Social", hint: "Organic posting across platforms" },
  { id: "paid", label: "Paid", hint: "Paid ads and placements" },
  { id: "email", label: "Email", hint: "Lifecycle and campaign email" },
  { id: "seo", label: "SEO", hint: "Organic search and content" },
];

/**
 * Kept in `adFormats`, apart from the channels. "social" here means paid placements, whereas the
 * channel of the same id stands for organic posting.
 */
export const PLAN_AD_FORMATS: readonly PlanChoice[] = [
  { id: "display", label: "Display", hint: "Banner and programmatic display ads" },
  { id: "social", label: "Social", hint: "Paid social ad placements" },
  { id: "ooh", label: "OOH", hint: "Billboards, transit, and other out-of-home" },
  { id: "radio", label: "Radio", hint: "Broadcast and streaming audio" },
];
