/*
 * Validates, with zod, the data that people enter for plans and proposals, and the presentations
 * that were stored earlier. The forms are strict about types but let most fields be missing, and
 * their TypeScript types are inferred from the schemas. The presentation schemas work the other
 * way round: they are declared against the types in `presentation.ts` and build their enums from
 * its lists, so a value added there is accepted here too. Unknown keys are dropped when an object
 * is parsed, so a new form field must be added to its schema or it is lost.
 */
import { z } from "zod";
import {
  DEPTHS,
  DNA_TRAITS,
  DYNAMISMS,
  FORMATS,
  MOODS,
  MUTATIONS,
  type Presentation,
  type PresentationChoices,
} from "./presentation.js";

/**
 * Accepts a missing field or an empty text, but not null.
 */
const text = z.string().optional();
const texts = z.array(z.string()).optional();
/**
 * Counts characters without trimming, so it rejects only a missing or empty text.
 */
const filled = z.string().min(1);

/** The form for a marketing plan. */
export const marketingIntakeSchema = z.object({
  clientSlug: text,
  businessName: filled,
  goals: filled,
  audience: text,
  channels: z.array(z.string()).min(1),
  budget: text,
  timeline: text,
  notes: text,
  clientLegalName: text,
  clientLogoUrl: text,
  clientAccent: text,
  clientContact: text,
  preparedByName: text,
  preparedByTitle: text,
  offer: text,
  heroMetric: text,
  keyClaim: text,
  disclosures: text,
  region: text,
  campaignDates: text,
  locations: texts,
  competitors: texts,
  aLaCarte: texts,
  packages: z.array(z.object({ name: z.string(), price: z.string(), summary: z.string() })).optional(),
  clientWebsite: text,
  industry: text,
  launchDate: text,
  creativeTone: text,
  approver: text,
  adFormats: texts,
});

/**
 * Changes together with the schema, so a field made optional there becomes possibly undefined
 * wherever this type is used.
 */
export type MarketingIntake = z.infer<typeof marketingIntakeSchema>;

/** A proposal as the user types it. `readProposal` adds what is missing. */
export const proposalDraftSchema = z.object({
  client: text,
  overview: z
    .object({
      promotion: text,
      eligibility: text,
      locations: texts,
      launchDate: text,
      promotionalWindow: text,
      narrative: text,
    })
    .default({}),
  market: z
    .object({
      narrative: text,
      competitors: z
        .array(z.object({ name: z.string(), term: text, rate: text, min: text, notes: text }))
        .optional(),
    })
    .default({}),
  audience: z
    .object({
      segments: z.array(z.object({ name: z.string(), description: text, why: text })).optional(),
    })
    .default({}),
  packages: z.array(z.object({ name: z.string(), price: text, summary: text, inclusions: texts })).optional(),
  aLaCarte: z.array(z.object({ name: z.string(), price: text, description: text })).optional(),
  timelines: z.array(z.object({ phase: z.string(), dates: text, milestones: texts })).optional(),
  strategy: z
    .object({
      narrative: text,
      channels: z.array(z.object({ channel: z.string(), role: text, budget: text, kpi: text })).optional(),
    })
    .default({}),
  creative: z.object({ approach: text }).optional(),
});

/**
 * Describes the draft after parsing. Sections with a default, such as `overview`, are therefore
 * present even if the input left them out, while `creative` and the top-level lists may still be
 * undefined.
 */
export type ProposalDraft = z.infer<typeof proposalDraftSchema>;

/**
 * Has no fallbacks, unlike the traits below. An unknown mood, or a missing depth, makes the parse
 * fail, and with it that of a whole stored presentation. Removing a value from `MOODS` or the
 * other lists of choices thus makes presentations that were stored with it unreadable.
 */
export const presentationChoicesSchema: z.ZodType<PresentationChoices> = z.object({
  mood: z.enum(MOODS),
  format: z.enum(FORMATS),
  dynamism: z.enum(DYNAMISMS),
  depth: z.enum(DEPTHS),
});

/** A stored presentation. A trait whose value this version doesn't know gets a default. */
export const presentationSchema: z.ZodType<Presentation> = z.object({
  dna: z.object({
    typePairing: z.enum(DNA_TRAITS.typePairing).catch("editorial-serif"),
    palette: z.enum(DNA_TRAITS.palette).catch("ink-coral"),
    colorMode: z.enum(DNA_TRAITS.colorMode).catch("light-led"),
    layoutSystem: z.enum(DNA_TRAITS.layoutSystem).catch("asymmetric-split"),
    motionStyle: z.enum(DNA_TRAITS.motionStyle).catch("fade-up"),
    parallax: z.boolean().catch(false),
    counters: z.boolean().catch(false),
    heroTreatment: z.enum(DNA_TRAITS.heroTreatment).catch("full-bleed-overlay"),
    personaTreatment: z.enum(DNA_TRAITS.personaTreatment).catch("cards"),
    budgetViz: z.enum(DNA_TRAITS.budgetViz).catch("bar"),
    timelineViz: z.enum(DNA_TRAITS.timelineViz).catch("horizontal-track"),
    narrativeArc: z.enum(DNA_TRAITS.narrativeArc).catch("classic"),
    mutations: z.array(z.enum(MUTATIONS)).catch([]),
  }),
  choices: presentationChoicesSchema,
});
