import {
  type ChipDraft,
  type ChipFamily,
  type ChipFile,
  SKILL_FILE,
} from "../../../common/cowork/chip-package.js";
import { isObject, parseJson } from "../../../common/json.js";

/** A chip as it is in the editor's fields. */
export interface ChipText {
  label: string;
  /** Null until the author has chosen one. */
  family: ChipFamily | null;
  groupId: string;
  description: string;
  /** Whether to create the chip for every organization. Only used for a new chip. */
  isForEveryone: boolean;
  files: readonly ChipFile[];
  summary: string;
  /** JSON as the user typed it, so it may be invalid. */
  input: string;
  tools: readonly string[] | null;
  dependsOn: string | null;
}

const EMPTY_SKILL: readonly ChipFile[] = [{ path: SKILL_FILE, content: "" }];

export const EMPTY_CHIP: ChipText = {
  label: "",
  family: "marketing",
  groupId: "",
  description: "",
  isForEveryone: false,
  files: EMPTY_SKILL,
  summary: "",
  input: "{}",
  tools: null,
  dependsOn: null,
};

/** A chip without files gets an empty SKILL.md to fill in. */
export const shownFiles = (files: readonly ChipFile[]) => (files.length > 0 ? files : EMPTY_SKILL);

export const inputText = (input: unknown) => JSON.stringify(isObject(input) ? input : {}, null, 2);

const KEYS = ["label", "family", "groupId", "description", "summary", "input", "dependsOn"] as const;

/** This is called on each keystroke. It is fast, because unedited texts are the same strings. */
export function isSameText(one: ChipText, other: ChipText): boolean {
  if (one === other) return true;
  return (
    KEYS.every((key) => one[key] === other[key]) &&
    isSameList(one.tools ?? [], other.tools ?? []) &&
    isSameList(one.files, other.files, (a, b) => a === b || (a.path === b.path && a.content === b.content))
  );
}

function isSameList<Entry>(
  one: readonly Entry[],
  other: readonly Entry[],
  isSame = (a: Entry, b: Entry) => a === b,
): boolean {
  if (one === other) return true;
  return (
    one.length === other.length &&
    one.every((entry, at) => {
      const twin = other[at];
      return twin !== undefined && isSame(entry, twin);
    })
  );
}

/** Turns a typed path into the registry's form, which has no backslashes. */
export const chipPath = (typed: string) => typed.replaceAll("\\", "/").trim();

/** Returns the files to save. A chip may consist of a sample request alone, and then the empty SKILL.md isn't saved. */
export function filesToSave({ files, summary }: Pick<ChipText, "files" | "summary">): readonly ChipFile[] {
  const [only] = files;
  const isUnwritten =
    files.length === 1 && only && chipPath(only.path) === SKILL_FILE && only.content.trim() === "";
  return isUnwritten && summary.trim() ? [] : files;
}

/** Whether an agent can run the chip. Otherwise its author has to upload a sample of its output. */
export function hasPackage(text: ChipText): boolean {
  return text.dependsOn !== null || filesToSave(text).length > 0;
}

export const NO_FAMILY = "Choose the chip's family.";

/** Returns the draft for the registry. The caller adds the version that the edit started from. */
export function draftOf(text: ChipText): ChipDraft {
  const { family } = text;
  if (!family) throw new Error(NO_FAMILY);
  const summary = text.summary.trim();
  const input = parseJson(text.input);
  return {
    record: {
      family,
      groupId: text.groupId.trim() || null,
      label: text.label.trim(),
      description: text.description.trim() || null,
    },
    files: filesToSave(text).map(({ path, content }) => ({ path: chipPath(path), content })),
    sample: summary ? { summary, input: isObject(input) ? input : {} } : null,
    tools: text.tools,
    dependsOn: text.dependsOn,
  };
}
