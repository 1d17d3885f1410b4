/*
 * Decides where a card that builds a blueprint belongs, and prepares that card's title and prompt
 * without creating it. The blueprint's linked folder is resolved and matched against the folders
 * of the known projects. Without a match, git is asked for a repository root instead. A project of
 * kind "multi" ends the search before its board is opened; otherwise the board is searched for an
 * unfinished card.
 */
import { join, relative } from "node:path";
import { BLUEPRINTS_SUBDIR } from "../../common/lab/files.js";
import { DONE_COLUMN, isClosed, TRASH_COLUMN } from "../../common/records/columns.js";
import { realPathOf } from "../agents/git/refs.js";
import { repoShape } from "../agents/git/repo-shape.js";
import { gitRead } from "../agents/git/run-git.js";
import { isInside } from "../lib/paths-inside.js";
import type { ProjectWithSlug } from "../store/projects/project-registry.js";
import { FolderNotTrustedError } from "../store/trust/folder-trust.js";
import { labBuildPrompt } from "./agents/lab-texts.js";
import { type LabContext, withBlueprint } from "./context.js";
import { blueprintNames } from "./repository/layout.js";

const LOOK_UP_MS = 5_000;

interface TargetProject {
  /** The project's id, not its slug. */
  slug: string;
  name: string;
}

/** Where to create the card that builds a blueprint. */
export type BuildTarget =
  /**
   * The blueprint's folder belongs to no project. `repoRoot` is the repository that could become one; null if there is
   * none.
   */
  | { kind: "none"; repoRoot: string | null }
  | { kind: "multiRepo"; project: TargetProject }
  | {
      kind: "project";
      project: TargetProject;
      /** The unfinished card that already builds this blueprint; null if there is none. */
      openBuildCard: { id: string; title: string } | null;
      title: string;
      prompt: string;
    };

export async function findBuildTarget(ctx: LabContext, input: { blueprintId: string }): Promise<BuildTarget> {
  // The file names in the prompt are built from the slug, so the store has to ensure one first.
  const blueprint = await withBlueprint(ctx, input, (store, { id }) => store.ensureSyncSlug(id));
  const { name, stack, syncSlug } = blueprint;
  const folder = await realPathOf(blueprint.linkedDir);
  const owner = await findContainingProject(await ctx.registry.listWithSlugs(), folder);
  if (!owner) return { kind: "none", repoRoot: await findRepositoryRoot(folder) };
  const project = { slug: owner.project.id, name: owner.project.name };
  if ((await repoShape(owner.path)).kind === "multi") return { kind: "multiRepo", project };

  const title = `Build ${name}`;
  const board = await ctx.getBoardManager(owner.project.slug);
  const cards = await board.getCards(undefined, { excludeColumns: [DONE_COLUMN, TRASH_COLUMN] });
  // A card is tied to the blueprint by its exact title alone, so after a change to this wording,
  // cards with the old title are no longer found.
  const open = cards.find((card) => card.title === title && !isClosed(card.columnId));
  const files = blueprintNames(syncSlug ?? "");
  // Paths are relative to the project: a blueprint linked to /work/app/api in the project
  // /work/app gets paths that start with "api/".
  const pathOf = (file: string) => join(relative(owner.path, folder), BLUEPRINTS_SUBDIR, file);
  const prompt = labBuildPrompt({
    name,
    stack,
    mdRelPath: pathOf(files.md),
    jsonRelPath: pathOf(files.json),
  });
  return { kind: "project", project, openBuildCard: open ? { id: open.id, title } : null, title, prompt };
}

/** Returns the innermost project that contains a folder. */
async function findContainingProject(projects: readonly ProjectWithSlug[], folder: string) {
  const locations = await Promise.all(
    projects
      .filter(({ repoPath }) => repoPath)
      .map(async (project) => ({ project, path: await realPathOf(project.repoPath) })),
  );
  // Projects that contain the same folder are nested in each other, so the longest path is the
  // innermost: for /work/app/api, /work/app wins over /work. Undefined if none contains it.
  return locations
    .filter(({ path }) => isInside(folder, path))
    .sort((a, b) => b.path.length - a.path.length)[0];
}

async function findRepositoryRoot(folder: string): Promise<string | null> {
  try {
    const args = ["rev-parse", "--show-toplevel"];
    const { code, stdout } = await gitRead(folder, args, { timeoutMs: LOOK_UP_MS });
    return code === 0 ? await realPathOf(stdout.trim()) : null;
  } catch (error) {
    // A missing trust decision must reach the caller; other failures count as no repository.
    if (error instanceof FolderNotTrustedError) throw error;
    return null;
  }
}
