/*
 * Draws the look of a presentation from a text key and measures how much two looks differ. The key
 * and the mood are hashed into a seed, the seed starts a random generator, and each trait takes
 * the next number from it to choose from a list. For comparison, a look is first reduced to a flat
 * list of traits, and then two such lists are compared position by position. Nothing is stored
 * here, so a look depends on its arguments and on the lists alone.
 */
import {
  DNA_TRAITS,
  type Mood,
  MUTATIONS,
  type Mutation,
  type PresentationChoices,
  type PresentationDna,
  type Trait,
  type TraitValue,
} from "../../../../common/cowork/plans/presentation.js";
import type { JsonObject } from "../../../../common/json.js";

type Leaning = "typePairing" | "palette" | "colorMode" | "layoutSystem" | "motionStyle" | "heroTreatment";

/** The traits that suit each mood. Don't change their order, because looks are picked by index. */
const LEANINGS: Record<Mood, { [Name in Leaning]: readonly TraitValue<Name>[] }> = {
  editorial: {
    typePairing: ["editorial-serif", "warm-serif", "elegant-contrast"],
    palette: ["sand-oxblood", "forest-cream", "plum-blush"],
    colorMode: ["light-led"],
    layoutSystem: ["centered-editorial", "asymmetric-split"],
    motionStyle: ["fade-up", "mask-wipe"],
    heroTreatment: ["split-hero", "image-frame", "typographic-hero"],
  },
  "bold-deck": {
    typePairing: ["condensed-bold", "modern-grotesk", "geometric"],
    palette: ["noir-gold", "carbon-red", "cobalt-bone"],
    colorMode: ["dark-led", "alternating"],
    layoutSystem: ["full-bleed-alternating", "grid-modular"],
    motionStyle: ["mask-wipe", "slide-in", "scale-in"],
    heroTreatment: ["full-bleed-overlay", "typographic-hero"],
  },
  minimal: {
    typePairing: ["modern-grotesk", "geometric", "humanist"],
    palette: ["cobalt-bone", "slate-lime", "forest-cream"],
    colorMode: ["light-led"],
    layoutSystem: ["centered-editorial", "grid-modular"],
    motionStyle: ["fade-up"],
    heroTreatment: ["typographic-hero", "image-frame"],
  },
  expressive: {
    typePairing: ["humanist", "geometric", "condensed-bold"],
    palette: ["plum-blush", "slate-lime", "carbon-red"],
    colorMode: ["alternating", "dark-led"],
    layoutSystem: ["asymmetric-split", "full-bleed-alternating"],
    motionStyle: ["scale-in", "slide-in", "mask-wipe"],
    heroTreatment: ["full-bleed-overlay", "split-hero"],
  },
  "corporate-premium": {
    typePairing: ["elegant-contrast", "modern-grotesk", "warm-serif"],
    palette: ["noir-gold", "sand-oxblood", "cobalt-bone"],
    colorMode: ["light-led", "alternating"],
    layoutSystem: ["asymmetric-split", "centered-editorial"],
    motionStyle: ["fade-up", "mask-wipe"],
    heroTreatment: ["split-hero", "image-frame"],
  },
};

/** Returns the look for a key and the user's choices. The same input always returns the same look. */
export function pickPresentationDna(
  seedKey: string,
  { mood, dynamism }: Pick<PresentationChoices, "mood" | "dynamism">,
): PresentationDna {
  // The mood is part of the seed, but `dynamism` isn't. The same key with another `dynamism`
  // therefore differs only in `parallax` and `counters`.
  const random = mulberry32(seedOf(`${seedKey}|${mood}`));
  const pick = <T>(values: readonly T[]): T => pickAt(values, random());
  const lean = LEANINGS[mood];
  // Don't change the order of these lines, because each takes the next random number.
  const typePairing = pick(lean.typePairing);
  const palette = pick(lean.palette);
  const colorMode = pick(lean.colorMode);
  const layoutSystem = pick(lean.layoutSystem);
  const motionStyle = pick(lean.motionStyle);
  const heroTreatment = pick(lean.heroTreatment);
  // From here on the choice doesn't depend on the mood: these traits are drawn from all their
  // values.
  const personaTreatment = pick(DNA_TRAITS.personaTreatment);
  const budgetViz = pick(DNA_TRAITS.budgetViz);
  const timelineViz = pick(DNA_TRAITS.timelineViz);
  const narrativeArc = pick(DNA_TRAITS.narrativeArc);
  const first = pick(MUTATIONS);
  // Leaving out the first mutation ensures that the two are different.
  const second = pick(MUTATIONS.filter((mutation) => mutation !== first));
  const moves = dynamism !== "imagery";
  return {
    typePairing,
    palette,
    colorMode,
    layoutSystem,
    motionStyle,
    parallax: moves,
    counters: moves,
    heroTreatment,
    personaTreatment,
    budgetViz,
    timelineViz,
    narrativeArc,
    mutations: [first, second] satisfies Mutation[],
  };
}

/**
 * `fraction` must be at least 0 and below 1, so that the index stays within the list. With three
 * values, 0.84 gives floor(2.52) = 2, the last one. An empty list throws.
 */
function pickAt<T>(values: readonly T[], fraction: number): T {
  const [value] = values.slice(Math.floor(fraction * values.length));
  if (value === undefined) throw new Error("Nothing to pick from");
  return value;
}

/** Returns a hash of 32 bits. */
export function seedOf(text: string): number {
  // The length is mixed in at the start. Changing any constant or step here would give every key
  // another look.
  let hash = 0x6a09e667 ^ text.length;
  for (let index = 0; index < text.length; index += 1) {
    hash = Math.imul(hash ^ text.charCodeAt(index), 0xcc9e2d51);
    // Rotates the 32 bits left by 13, so that the high bits also influence the next
    // multiplication.
    hash = (hash << 13) | (hash >>> 19);
  }
  // Bit operations return signed numbers. This makes the result one from 0 to 2^32 - 1.
  return hash >>> 0;
}

/** Returns a generator of random numbers from 0 to 1. The algorithm is published under this name. */
export function mulberry32(seed: number): () => number {
  let state = seed;
  return () => {
    // `| 0` wraps the sum to 32 bits. Without it, the state would grow with each call.
    state = (state + 0x6d2b79f5) | 0;
    let value = Math.imul(state ^ (state >>> 15), state | 1);
    value ^= value + Math.imul(value ^ (value >>> 7), value | 61);
    return ((value ^ (value >>> 14)) >>> 0) / 2 ** 32;
  };
}

/**
 * `parallax` and `counters` are left out, because they follow from the user's choice and not from
 * the draw. The mutations are added in `traitsOf` as one more trait, so two looks differ in 11
 * traits at most.
 */
const COMPARED: readonly Trait[] = [
  ...(["typePairing", "palette", "colorMode", "layoutSystem", "motionStyle"] as const),
  ...(["heroTreatment", "personaTreatment", "budgetViz", "timelineViz", "narrativeArc"] as const),
];

/**
 * Returns the traits by which looks are compared. Call it only once per look, because with thousands of presentations,
 * sorting in each comparison would hold up the server.
 */
export function traitsOf(dna: Readonly<JsonObject>): unknown[] {
  // The look may come from a stored file, so `mutations` is checked first. The pair is put in
  // alphabetical order, so that the same two mutations count as equal in either order.
  const [one, other] = (Array.isArray(dna.mutations) ? dna.mutations : []).map(String);
  const mutations = one && other && one > other ? `${other}+${one}` : `${one}+${other}`;
  return [...COMPARED.map((trait) => dna[trait]), mutations];
}

/** Counts the traits that differ. Stops at `limit`. */
export function traitDistance(
  one: readonly unknown[],
  other: readonly unknown[],
  limit = one.length,
): number {
  // If the count reaches `limit`, the result only means "at least this many".
  let distance = 0;
  for (let index = 0; index < one.length && distance < limit; index += 1) {
    if (one[index] !== other[index]) distance += 1;
  }
  return distance;
}

export function dnaDistance(one: PresentationDna, other: PresentationDna): number {
  return traitDistance(traitsOf(one), traitsOf(other));
}
