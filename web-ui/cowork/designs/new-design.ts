/*
 * Holds the values of the form for a new design and converts them, without touching any state.
 * They start from `EMPTY_DESIGN`, a client's profile or an earlier request; changes come as
 * partial designs to be merged in. `missingText` tells whether the result suffices, and
 * `requestOf` turns it into the input of the call that starts an agent. `designOfRequest` goes the
 * opposite way, so a field added to one usually belongs in the other.
 */
import {
  BUILD_TYPES,
  type BuildType,
  EXAMPLE_MODES,
  type ExampleMode,
  PALETTE_INTENTS,
  type PaletteIntent,
} from "../../../common/designs/brief.js";
import { BRIEF_FILE_RE } from "../../../common/designs/uploads.js";
import { isObject, textOf } from "../../../common/json.js";
import type { ClientBrand } from "../../../common/records/brand.js";
import type { RpcInputs } from "../../kit/rpc.js";

/** The two texts that an agent can improve. */
export interface BrandTexts {
  brandDescription: string;
  /** Also contains the brand's plans for the future. */
  brandVision: string;
}

interface Example {
  uploadId: string;
  filename: string;
}

export interface NewDesign extends BrandTexts {
  buildType: BuildType;
  domain: string;
  clientSlug: string;
  projectName: string;
  /** One address per line. */
  competitors: string;
  example: Example | null;
  exampleMode: ExampleMode;
  paletteIntent: PaletteIntent;
  /** The brand's texts before an agent improved them, for "Undo". Null if there is nothing to undo. */
  before: Partial<BrandTexts> | null;
}

export const EMPTY_DESIGN: NewDesign = {
  buildType: "website",
  domain: "",
  clientSlug: "",
  projectName: "",
  competitors: "",
  brandDescription: "",
  brandVision: "",
  example: null,
  exampleMode: "reference",
  paletteIntent: "logo",
  before: null,
};

type Profile = Pick<ClientBrand, "name" | "description" | "vision" | "future" | "competitors">;

/** Returns a new design that is filled in from the client's brand profile. */
export function designOfProfile({ name, description, vision, future, competitors }: Profile): NewDesign {
  return {
    ...EMPTY_DESIGN,
    projectName: name ?? "",
    brandDescription: description ?? "",
    brandVision: withFuture(vision ?? "", future ?? ""),
    competitors: competitors.join("\n"),
  };
}

function withFuture(vision: string, future: string): string {
  // The check for text already contained keeps a repeated merge from adding the plans twice.
  // "Grow" and "Open in Rome" give both, with a blank line between; merging "Open in Rome" into
  // that again changes nothing.
  if (!future.trim() || vision.includes(future)) return vision;
  return vision.trim() ? `${vision}\n\n${future}` : future;
}

export const isBrief = ({ filename }: Example): boolean => BRIEF_FILE_RE.test(filename);

export function takenExample(example: Example): Partial<NewDesign> {
  // A brief says what to build, so it switches the mode to "source". For other files the key is
  // left out, and merging keeps the mode already chosen.
  return { example, ...(isBrief(example) && { exampleMode: "source" }) };
}

export function betterTexts(better: BrandTexts & { future: string }): BrandTexts {
  const { brandDescription, brandVision, future } = better;
  return { brandDescription, brandVision: withFuture(brandVision, future) };
}

/**
 * Returns what the user still has to fill in before an agent can start. Null if nothing is missing. Files that say what
 * to build replace the description.
 */
export function missingText({
  projectName,
  example,
  exampleMode,
  brandDescription,
}: NewDesign): string | null {
  if (!projectName.trim()) return "Give the design a project name.";
  // The mode counts only together with a file, since "source" without one tells an agent nothing.
  const isTold = (example && exampleMode === "source") || brandDescription.trim();
  return isTold ? null : "Describe the brand, or add a brief.";
}

/**
 * An empty line becomes an empty array, which `flatMap` drops: "a", a blank line and " b " give
 * ["a", "b"].
 */
export const competitorsOf = ({ competitors }: NewDesign): string[] =>
  competitors.split("\n").flatMap((line) => line.trim() || []);

export function requestOf(design: NewDesign): RpcInputs["coworker"]["runDna"] {
  const { example } = design;
  // A blank client is left out entirely, while other blank texts are sent as empty strings. The
  // three example fields go together or not at all.
  return {
    projectName: design.projectName.trim(),
    ...(design.clientSlug.trim() && { clientSlug: design.clientSlug.trim() }),
    domain: design.domain.trim(),
    competitors: competitorsOf(design),
    brandDescription: design.brandDescription.trim(),
    brandVision: design.brandVision.trim(),
    buildType: design.buildType,
    paletteIntent: design.paletteIntent,
    ...(example && {
      exampleUploadId: example.uploadId,
      exampleName: example.filename,
      exampleMode: design.exampleMode,
    }),
  };
}

/** Restores the fields from an earlier request. */
export function designOfRequest(request: unknown): Partial<NewDesign> {
  // The request is of unknown shape, so each field is checked. A choice that is no longer in its
  // list becomes undefined.
  const given = isObject(request) ? request : {};
  const texts = ["projectName", "clientSlug", "domain", "brandDescription", "brandVision"];
  const uploadId = textOf(given.exampleUploadId);
  const choices = {
    buildType: BUILD_TYPES.find((type) => type === given.buildType),
    paletteIntent: PALETTE_INTENTS.find((intent) => intent === given.paletteIntent),
    exampleMode: EXAMPLE_MODES.find((mode) => mode === given.exampleMode),
    competitors: Array.isArray(given.competitors) ? given.competitors.map(textOf).join("\n") : "",
    example: uploadId ? { uploadId, filename: textOf(given.exampleName) || "The earlier file" } : null,
  };
  const known = { ...Object.fromEntries(texts.map((name) => [name, textOf(given[name])])), ...choices };
  // Dropping empty values lets the result be spread over a design without wiping its defaults: a
  // request without a palette leaves "logo" in place.
  return Object.fromEntries(Object.entries(known).filter(([, value]) => value));
}
