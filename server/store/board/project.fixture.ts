/*
 * Writes the `board.json` and `meta.json` of a project straight to disk and builds the input for
 * cards, so that tests can start from a known state.
 */
import { mkdir, writeFile } from "node:fs/promises";
import { defaultColumns } from "../../../common/records/columns.js";
import { getProjectBoardPath, getProjectDir, getProjectMetaPath } from "../paths.js";
import type { CardInput } from "./board-store.js";

/**
 * Gives each project without a slug its own folder: `site-1`, then `site-2`.
 */
let count = 0;

/** Creates a project's folder as the registry does, with a board without cards. For tests. */
export async function makeProject({
  slug = `site-${++count}`,
  board,
  meta = {},
}: {
  slug?: string;
  board?: object;
  meta?: object;
} = {}): Promise<string> {
  await mkdir(getProjectDir(slug), { recursive: true });
  await writeFile(
    getProjectBoardPath(slug),
    JSON.stringify(board ?? { columns: defaultColumns(), dependencies: [] }),
  );
  // `meta` comes last, so a test can replace even `id` or `repoPath`.
  await writeFile(getProjectMetaPath(slug), JSON.stringify({ id: slug, name: slug, repoPath: "", ...meta }));
  return slug;
}

export function cardInput(title: string, more: Partial<CardInput> = {}): CardInput {
  return {
    title,
    prompt: `Do ${title}`,
    columnId: "backlog",
    isolation: "worktree",
    baseRef: "main",
    ...more,
  };
}
