/** The families that people can write chips for. The registry has more, such as "feature" for the app's switches. */
export const CHIP_FAMILIES = [
  { id: "marketing", label: "Marketing" },
  { id: "security", label: "Security" },
  { id: "proposals", label: "Proposals" },
] as const;

export type ChipFamily = (typeof CHIP_FAMILIES)[number]["id"];

/**
 * The families whose chips produce documents. Only such chips can be run, so packages are only written for these
 * families.
 */
export const DOCUMENT_FAMILIES = ["marketing", "proposals"] as const satisfies readonly ChipFamily[];

export type DocumentFamily = (typeof DOCUMENT_FAMILIES)[number];

/** Only allows characters that are safe in folder names and web addresses, because the id is used in both. */
export const CHIP_ID = /^[A-Za-z0-9_-]+$/;

/** The main file of every skill. */
export const SKILL_FILE = "SKILL.md";

/** A text file of a skill. Its path is relative to the skill's folder. */
export interface ChipFile {
  path: string;
  content: string;
}

/** An example request for a chip. */
export interface ChipSample {
  summary: string;
  input: Record<string, unknown>;
}

/** The content of a package's `chip.json`. */
export interface ChipManifest {
  id: string;
  label: string;
  family: DocumentFamily;
  description: string;
  tools: string[];
  /** The id of the skill that the chip builds on. Null if there is none. */
  dependsOn: string | null;
  sample: ChipSample | null;
}

export interface ChipPackage extends ChipManifest {
  /** Sorted by path. */
  files: ChipFile[];
}

/** A version of a chip as its author submits it to the registry. */
export interface ChipDraft {
  record: { family: ChipFamily; groupId: string | null; label: string; description?: string | null };
  files: readonly ChipFile[];
  sample: ChipSample | null;
  /** Whether the chip isn't in the registry yet. */
  newChip?: boolean;
  /** Offers the chip to every organization. Only possible for a new chip. */
  scope?: "platform";
  /** Null for the default tools. */
  tools?: readonly string[] | null;
  dependsOn?: string | null;
  /** The `reviewHash` of the version that was edited, so that the registry can refuse to overwrite a newer one. */
  baseHash?: string;
}

export const PACKAGE_MAX_FILES = 200;
export const PACKAGE_MAX_FOLDERS = 200;
export const PACKAGE_MAX_BYTES = 2 * 1024 * 1024;

/** The largest file that can serve as an example of a chip's result. */
export const RESULT_FILE_MAX_BYTES = 10 * 1024 * 1024;

/** The types that an example of a chip's result can have. */
export const RESULT_CONTENT_TYPES = [
  "text/markdown",
  "text/html",
  "image/png",
  "image/jpeg",
  "application/pdf",
] as const;

export type ResultContentType = (typeof RESULT_CONTENT_TYPES)[number];

const BY_ENDING = new Map<string, ResultContentType>([
  ["md", "text/markdown"],
  ["markdown", "text/markdown"],
  ["html", "text/html"],
  ["htm", "text/html"],
  ["png", "image/png"],
  ["jpg", "image/jpeg"],
  ["jpeg", "image/jpeg"],
  ["pdf", "application/pdf"],
]);

/** Returns the type of an example result, according to its file extension. Null if the file can't be an example. */
export function resultContentType(name: string): ResultContentType | null {
  const [, ending = ""] = /[^/]\.([^./]+)$/.exec(name) ?? [];
  return BY_ENDING.get(ending.toLowerCase()) ?? null;
}
