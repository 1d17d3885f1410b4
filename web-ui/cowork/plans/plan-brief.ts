/*
 * Converts a marketing plan brief between its forms: flat fields for a draft, the intake for the
 * server, and back from the input of an earlier request. It also decides which steps may be left.
 * The functions return new objects and leave the brief they are given unchanged.
 */
import { looseRecord } from "../../../common/cowork/loose-values.js";
import type { PlanPackage } from "../../../common/cowork/plans/marketing-plan.js";
import type { MarketingIntake } from "../../../common/cowork/plans/schemas.js";
import type { ClientBrand } from "../../../common/records/brand.js";
import { type BriefField, MARKETING_PLAN_STEPS } from "./brief-steps.js";

/** The brief for a marketing plan, as the user typed it. */
export interface PlanBrief {
  texts: Readonly<Partial<Record<BriefField, string>>>;
  packages: readonly PlanPackage[];
  /** `channels` and `adFormats` are in the order in which the user switched them on. */
  channels: readonly string[];
  adFormats: readonly string[];
}

/** A `PlanBrief` with a field for each text, so that its draft only stores the texts that the user typed. */
export type BriefFields = Partial<Record<BriefField, string>> & Omit<PlanBrief, "texts">;

export const EMPTY_BRIEF: PlanBrief = { texts: {}, packages: [], channels: [], adFormats: [] };
export const EMPTY_PACKAGE: PlanPackage = { name: "", price: "", summary: "" };

/**
 * Typed as one text with an entry per line, but sent as arrays. `intakeOf` names the same fields
 * by hand, so both places must change together.
 */
const LISTS: readonly BriefField[] = ["locations", "competitors", "aLaCarte"];

const isFilled = ({ texts }: PlanBrief, field: BriefField) => Boolean(texts[field]?.trim());

/**
 * A text field that is missing from this list is dropped by both `fieldsOfBrief` and `briefOf`.
 */
const TEXTS: readonly BriefField[] = [
  "clientSlug",
  ...MARKETING_PLAN_STEPS.flatMap(({ fields }) => fields.map(({ key }) => key)),
];

export function fieldsOfBrief({ texts, ...others }: PlanBrief): BriefFields {
  // Untouched texts become empty strings, so the result has the same keys for each brief.
  return { ...Object.fromEntries(TEXTS.map((field) => [field, texts[field] ?? ""])), ...others };
}

export function briefOfFields({ packages, channels, adFormats, ...texts }: BriefFields): PlanBrief {
  return { texts, packages, channels, adFormats };
}

/** What each step requires before the user can continue. */
const needs: Readonly<Record<number, (brief: PlanBrief) => boolean>> = {
  // The keys are positions in `MARKETING_PLAN_STEPS`, so they must follow when steps are added or
  // reordered.
  0: (brief) => isFilled(brief, "businessName"),
  1: (brief) => isFilled(brief, "goals"),
  7: ({ channels }) => channels.length > 0,
};

export const canLeaveStep = (brief: PlanBrief, step: number): boolean => needs[step]?.(brief) ?? true;

/**
 * Checks the steps again from the start, because a restored brief may not have gone through them.
 */
export const isComplete = (brief: PlanBrief): boolean =>
  MARKETING_PLAN_STEPS.every((_, step) => canLeaveStep(brief, step));

/** Returns what is sent to the server, without empty fields. */
export function intakeOf({ texts, packages, channels, adFormats }: PlanBrief): MarketingIntake {
  // Takes out the lists and the required texts, so that the loop below sees only optional plain
  // texts.
  const { businessName = "", goals = "", locations, competitors, aLaCarte, ...others } = texts;
  const typed = Object.entries(others).flatMap(([field, text]) => {
    const trimmed = text.trim();
    return trimmed ? [[field, trimmed] as const] : [];
  });
  const lists = Object.entries({
    locations: linesOf(locations),
    competitors: linesOf(competitors),
    aLaCarte: linesOf(aLaCarte),
    adFormats: [...adFormats],
  }).filter(([, list]) => list.length > 0);
  const named = packages
    .map(({ name, price, summary }) => ({
      name: name.trim(),
      price: price.trim(),
      summary: summary.trim(),
    }))
    .filter(({ name }) => name);
  // The required fields come last and are written even if they are empty, unlike the others.
  return {
    ...Object.fromEntries(typed),
    ...Object.fromEntries(lists),
    businessName: businessName.trim(),
    goals: goals.trim(),
    channels: [...channels],
    ...(named.length > 0 && { packages: named }),
  };
}

/**
 * An empty array vanishes in `flatMap`, so "a \n\nb" gives ["a", "b"].
 */
const linesOf = (text = ""): string[] => text.split("\n").flatMap((line) => line.trim() || []);

/** Restores the brief from an earlier request. */
export function briefOf(input: unknown): PlanBrief {
  const given = looseRecord(input, "businessName");
  const texts = TEXTS.map((field) => [
    field,
    LISTS.includes(field) ? given.texts(field).join("\n") : given.text(field),
  ]);
  return {
    texts: Object.fromEntries(texts),
    packages: given.list("packages").map((entry) => {
      const { text } = looseRecord(entry, "name");
      return { name: text("name"), price: text("price"), summary: text("summary") };
    }),
    channels: given.texts("channels"),
    adFormats: given.texts("adFormats"),
  };
}

/** Fills empty fields from the client's profile. */
export function withProfile(
  brief: PlanBrief,
  { name, target_audience }: Pick<ClientBrand, "name" | "target_audience">,
): PlanBrief {
  // Holds only fields that are still blank, so spreading it last can't overwrite what the user
  // typed.
  const known: Partial<Record<BriefField, string>> = {
    ...(name && !isFilled(brief, "businessName") && { businessName: name }),
    ...(target_audience && !isFilled(brief, "audience") && { audience: target_audience }),
  };
  return { ...brief, texts: { ...brief.texts, ...known } };
}
