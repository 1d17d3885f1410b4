/*
 * Turns git's lists of changed files into the flat array of rows that the change list draws.
 * Uncommitted changes become a heading followed by its files, section by section, while files
 * compared with an earlier state become file rows without headings. A file row also carries what a
 * click opens and which steps its buttons run.
 */
import type { GitFileChange, GitStatus } from "../../../common/focus/git.js";
import type { DiffKind } from "../model/tab-keys.js";
import { type FileStep, repositorySteps, sectionSteps } from "./file-steps.js";

export interface FileRow {
  kind: "file";
  key: string;
  file: GitFileChange;
  /** What a click opens: the file itself, or its diff. */
  opens: "file" | DiffKind;
  steps: readonly FileStep<GitFileChange>[];
}

export interface SectionRow {
  kind: "section";
  key: string;
  title: string;
  files: readonly GitFileChange[];
  step?: FileStep<readonly GitFileChange[]>;
}

export type ChangeRow = FileRow | SectionRow;

/**
 * The order here is the order on screen. Each `key` selects both a list in the status and an entry
 * of `sectionSteps`.
 */
const sections = [
  { key: "conflicted", title: "Conflicted", opens: "file" },
  { key: "staged", title: "Staged", opens: "staged" },
  { key: "unstaged", title: "Changes", opens: "unstaged" },
  { key: "untracked", title: "Untracked", opens: "unstaged" },
] as const;

/** Lists the uncommitted changes by section, without empty sections. */
export function uncommittedRows(status: GitStatus): ChangeRow[] {
  return sections.flatMap(({ key, title, opens }): ChangeRow[] => {
    const files = status[key];
    if (files.length === 0) return [];
    const { each, all } = sectionSteps[key];
    return [
      { kind: "section", key, title, files, step: all },
      ...files.map(
        (file): FileRow => ({
          kind: "file",
          key: `${key}\0${file.path}`,
          file,
          opens,
          steps: (file.isRepository && repositorySteps[key]) || each,
        }),
      ),
    ];
  });
}

/** Lists files that are compared with an earlier state. They have no buttons such as "Stage". */
export function comparedRows(
  files: readonly (Pick<GitFileChange, "path" | "status"> & Partial<GitFileChange>)[],
  opens: DiffKind,
): ChangeRow[] {
  // The nulls come before the spread, so that counts which a file does carry replace them.
  return files.map((file) => ({
    kind: "file",
    key: file.path,
    file: { added: null, removed: null, ...file },
    opens,
    steps: [],
  }));
}
