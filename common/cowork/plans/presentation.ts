/** The user's choices for a presentation, in the order in which they are offered. */
export const MOODS = ["editorial", "bold-deck", "minimal", "expressive", "corporate-premium"] as const;
export const FORMATS = ["scroll", "deck", "both"] as const;
export const DYNAMISMS = ["imagery", "motion", "full"] as const;
export const DEPTHS = ["full", "pitch"] as const;

export type Mood = (typeof MOODS)[number];
export type Depth = (typeof DEPTHS)[number];

export interface PresentationChoices {
  mood: Mood;
  format: (typeof FORMATS)[number];
  dynamism: (typeof DYNAMISMS)[number];
  depth: Depth;
}

/**
 * The possible values of each trait of a look. Don't change their order, because a look is picked by the position in
 * these lists, and the same plan must always get the same look.
 */
export const DNA_TRAITS = {
  typePairing: [
    "editorial-serif",
    "condensed-bold",
    "modern-grotesk",
    "warm-serif",
    "geometric",
    "elegant-contrast",
    "tech-mono",
    "humanist",
  ],
  palette: [
    "ink-coral",
    "sand-oxblood",
    "noir-gold",
    "forest-cream",
    "cobalt-bone",
    "plum-blush",
    "slate-lime",
    "carbon-red",
  ],
  colorMode: ["light-led", "dark-led", "alternating"],
  layoutSystem: ["asymmetric-split", "centered-editorial", "full-bleed-alternating", "grid-modular"],
  motionStyle: ["fade-up", "slide-in", "mask-wipe", "scale-in"],
  heroTreatment: ["full-bleed-overlay", "split-hero", "typographic-hero", "image-frame"],
  personaTreatment: ["cards", "numbered-profiles", "tiles"],
  budgetViz: ["bar", "donut", "stacked"],
  timelineViz: ["horizontal-track", "vertical-spine"],
  narrativeArc: ["classic", "audience-first", "outcomes-first", "strategy-first", "proof-first"],
} as const;

export const MUTATIONS = [
  "oversized-numerals",
  "mono-ticker-labels",
  "rotated-section-index",
  "edge-bleed-rule",
  "drop-cap",
] as const;

export type Trait = keyof typeof DNA_TRAITS;
export type TraitValue<Name extends Trait> = (typeof DNA_TRAITS)[Name][number];
export type Mutation = (typeof MUTATIONS)[number];

/** How one presentation looks and moves. */
export type PresentationDna = { [Name in Trait]: TraitValue<Name> } & {
  parallax: boolean;
  counters: boolean;
  /** Two different mutations. Empty if this version doesn't know one that was stored. */
  mutations: Mutation[];
};

/** The look of a plan's latest presentation, and the choices it was built with. */
export interface Presentation {
  dna: PresentationDna;
  choices: PresentationChoices;
}
