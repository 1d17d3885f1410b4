import type { BuildType, ExampleMode, PaletteIntent } from "../../../common/designs/brief.js";
import { BRIEF_FILE_RE } from "../../../common/designs/uploads.js";
import type { ClientBrand } from "../../../common/records/brand.js";
import type { RpcInputs } from "../../kit/rpc.js";

/** The two texts that an agent can make richer. */
export interface BrandTexts {
  brandDescription: string;
  /** Also where the brand is headed. */
  brandVision: string;
}

export interface NewDesign extends BrandTexts {
  buildType: BuildType;
  domain: string;
  clientSlug: string;
  projectName: string;
  /** An address a line. */
  competitors: string;
  example: { uploadId: string; filename: string } | null;
  exampleMode: ExampleMode;
  paletteIntent: PaletteIntent;
  /** What the texts were before an agent has changed them. */
  before: BrandTexts | null;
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

/** Fills in what the user has left open. */
export function withProfile(design: NewDesign, profile: Profile): NewDesign {
  const orElse = (typed: string, known: string | null | undefined) =>
    typed.trim() ? typed : (known ?? typed);
  return {
    ...design,
    projectName: orElse(design.projectName, profile.name),
    brandDescription: orElse(design.brandDescription, profile.description),
    brandVision: withFuture(orElse(design.brandVision, profile.vision), profile.future ?? ""),
    competitors: orElse(design.competitors, profile.competitors.join("\n")),
  };
}

function withFuture(vision: string, future: string): string {
  if (!future.trim() || vision.includes(future)) return vision;
  return vision.trim() ? `${vision}\n\n${future}` : future;
}

export function withExample(design: NewDesign, example: NonNullable<NewDesign["example"]>): NewDesign {
  const isBrief = BRIEF_FILE_RE.test(example.filename);
  return { ...design, example, exampleMode: isBrief ? "source" : design.exampleMode };
}

/** A text that was changed after it was sent stays. */
export function withBetterTexts(
  design: NewDesign,
  sent: BrandTexts,
  better: BrandTexts & { future: string },
): NewDesign {
  const { brandDescription, brandVision } = design;
  const isOpen = {
    brandDescription: brandDescription === sent.brandDescription,
    brandVision: brandVision === sent.brandVision,
  };
  if (!isOpen.brandDescription && !isOpen.brandVision) return design;
  return {
    ...design,
    ...(isOpen.brandDescription && { brandDescription: better.brandDescription }),
    ...(isOpen.brandVision && { brandVision: withFuture(better.brandVision, better.future) }),
    before: { brandDescription, brandVision },
  };
}

/** Files that say what to build take the place of a description. */
export function isComplete({ projectName, example, exampleMode, brandDescription }: NewDesign): boolean {
  const isTold = (example && exampleMode === "source") || brandDescription.trim();
  return projectName.trim() !== "" && Boolean(isTold);
}

export const competitorsOf = ({ competitors }: NewDesign): string[] =>
  competitors.split("\n").flatMap((line) => line.trim() || []);

export function requestOf(design: NewDesign): RpcInputs["coworker"]["runDna"] {
  const { example } = design;
  return {
    projectName: design.projectName.trim(),
    ...(design.clientSlug.trim() && { clientSlug: design.clientSlug.trim() }),
    domain: design.domain.trim(),
    competitors: competitorsOf(design),
    brandDescription: design.brandDescription.trim(),
    brandVision: design.brandVision.trim(),
    buildType: design.buildType,
    paletteIntent: design.paletteIntent,
    ...(example && { exampleUploadId: example.uploadId, exampleMode: design.exampleMode }),
  };
}
