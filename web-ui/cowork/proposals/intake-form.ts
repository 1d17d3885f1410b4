import { type Proposal, readProposal } from "../../../common/cowork/plans/proposal.js";

type Package = Proposal["packages"][number];
type Phase = Proposal["timelines"][number];

/** A proposal as the user types it. Lists of words, such as the locations, are one text each. */
export interface IntakeForm extends Omit<Proposal, "overview" | "packages" | "timelines"> {
  overview: Omit<Proposal["overview"], "locations"> & { locations: string };
  packages: (Omit<Package, "inclusions"> & { inclusions: string })[];
  timelines: (Omit<Phase, "milestones"> & { milestones: string })[];
}

export function formOf(proposal: Proposal): IntakeForm {
  const { overview, packages, timelines } = proposal;
  return {
    ...proposal,
    overview: { ...overview, locations: overview.locations.join("\n") },
    packages: packages.map((row) => ({ ...row, inclusions: row.inclusions.join(", ") })),
    timelines: timelines.map((row) => ({ ...row, milestones: row.milestones.join(", ") })),
  };
}

export function proposalOf(form: IntakeForm): Proposal {
  const { overview, packages, timelines } = form;
  return {
    ...form,
    overview: { ...overview, locations: partsOf(overview.locations, "\n") },
    packages: packages.map((row) => ({ ...row, inclusions: partsOf(row.inclusions, COMMA) })),
    timelines: timelines.map((row) => ({ ...row, milestones: partsOf(row.milestones, COMMA) })),
  };
}

/** Matches the commas between two entries, but not the one in "$2,500". */
const COMMA = /(?<!\d),|,(?!\d)/;

const partsOf = (text: string, separator: string | RegExp): string[] =>
  text.split(separator).flatMap((part) => part.trim() || []);

export const EMPTY_FORM: IntakeForm = {
  client: "",
  overview: {
    promotion: "",
    eligibility: "",
    locations: "",
    launchDate: "",
    promotionalWindow: "",
    narrative: "",
  },
  market: { narrative: "", competitors: [] },
  audience: { segments: [] },
  packages: [],
  aLaCarte: [],
  timelines: [],
  strategy: { narrative: "", channels: [] },
  creative: { approach: "" },
};

/** Returns the value of a section, or of a field in it, such as "overview.launchDate". */
export function valueAt(form: IntakeForm, path: string): unknown {
  return path.split(".").reduce((value: unknown, name) => Object(value)[name], form);
}

export function withValues(form: IntakeForm, values: Readonly<Record<string, unknown>>): IntakeForm {
  let filled = form;
  for (const [path, value] of Object.entries(values)) {
    const [part = "", field] = path.split(".");
    const next = field ? { ...Object(valueAt(filled, part)), [field]: value } : value;
    filled = { ...filled, [part]: next };
  }
  return filled;
}

/** Returns a label, such as "Overview, launch date" for "overview.launchDate". */
export function fieldLabel(path: string): string {
  const words = path.replace(".", ", ").replace(/[A-Z]/g, (letter) => ` ${letter.toLowerCase()}`);
  return words.charAt(0).toUpperCase() + words.slice(1);
}

/** Whether both proposals are the same, apart from spaces and separators. */
export function isSameProposal(one: Proposal, other: Proposal): boolean {
  return JSON.stringify(readProposal(one)) === JSON.stringify(readProposal(other));
}
