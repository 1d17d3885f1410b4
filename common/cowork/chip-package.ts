/** The families whose chips people write. The registry has others, for switches and for departments. */
export const CHIP_FAMILIES = [
  { id: "marketing", label: "Marketing" },
  { id: "security", label: "Security" },
  { id: "proposals", label: "Proposals" },
] as const;

export type ChipFamily = (typeof CHIP_FAMILIES)[number]["id"];

/** The families of documents. Only their chips can be run, so only they are written as packages. */
export const DOCUMENT_FAMILIES = ["marketing", "proposals"] as const satisfies readonly ChipFamily[];

export type DocumentFamily = (typeof DOCUMENT_FAMILIES)[number];

/** An id is a folder's name on each machine, and part of an address. */
export const CHIP_ID = /^[A-Za-z0-9_-]+$/;

/** What every skill begins with. */
export const SKILL_FILE = "SKILL.md";

/** A text file of a skill, its path relative to the skill's folder. */
export interface ChipFile {
  path: string;
  content: string;
}

/** An example of what a chip is asked. */
export interface ChipSample {
  summary: string;
  input: Record<string, unknown>;
}

/** What `chip.json` says of the package that it lies in. */
export interface ChipManifest {
  id: string;
  label: string;
  family: DocumentFamily;
  description: string;
  tools: string[];
  /** The one skill that the chip builds on. */
  dependsOn: string | null;
  sample: ChipSample | null;
}

export interface ChipPackage extends ChipManifest {
  /** Sorted by path. */
  files: ChipFile[];
}

/** A version of a chip as its author hands it to the registry. */
export interface ChipDraft {
  record: { family: ChipFamily; groupId: string | null; label: string; description?: string | null };
  files: readonly ChipFile[];
  sample: ChipSample | null;
  /** The registry doesn't have the chip yet. */
  newChip?: boolean;
  /** For every organization; only with a new chip. */
  scope?: "platform";
  /** Null for the default tools. */
  tools?: readonly string[] | null;
  dependsOn?: string | null;
  /** The `reviewHash` of the version that the edit began from. */
  baseHash?: string;
}

export const PACKAGE_MAX_FILES = 200;
export const PACKAGE_MAX_FOLDERS = 200;
export const PACKAGE_MAX_BYTES = 2 * 1024 * 1024;

/** The largest file that shows what a chip makes. */
export const RESULT_FILE_MAX_BYTES = 10 * 1024 * 1024;

/** What such a file can be. */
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

/** By the ending of a file's name; null for a file that shows no result. */
export function resultContentType(name: string): ResultContentType | null {
  const [, ending = ""] = /[^/]\.([^./]+)$/.exec(name) ?? [];
  return BY_ENDING.get(ending.toLowerCase()) ?? null;
}
