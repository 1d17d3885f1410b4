import { readdir } from "node:fs/promises";
import { join } from "node:path";
import {
  parseDesignRepoPath,
  parseStudioId,
  repoPathOf,
  studioIdOf,
} from "../../../common/designs/repo-path.js";
import { DESIGN_DNA_PROJECT_NAME } from "../../../common/team-project.js";
import type { AgentsContext } from "../../agents/context.js";
import { cardDesignOutputPath } from "../../agents/designs/design-output.js";
import { entryExists } from "../../lib/file-there.js";
import type { StoreContext } from "../../store/context.js";
import type { ProjectWithSlug } from "../../store/projects/project-registry.js";
import { listRepoDesigns, type RepoDesign } from "../repo/repo-designs.js";

export interface CardDesign {
  designId: string;
  /** Whether the design is in the card's own folder or in the shared repository. */
  kind: "worktrees" | "dna";
}

/** Returns the design that a card has made. If there are several, returns them as choices. Null if there is none. */
export async function designIdForCard(
  ctx: StoreContext,
  { cardId }: { cardId: string },
): Promise<CardDesign | { choices: (CardDesign & { label: string })[] } | null> {
  const output = await cardDesignOutputPath(cardId);
  if (output) {
    const own = (slug: string) => ({ designId: `${cardId}.${slug}`, kind: "worktrees" as const });
    const slugs = await foldersWithIndex(output);
    const chosen = slugs.length > 0 ? await outputSlugOf(ctx, cardId) : undefined;
    if (chosen && slugs.includes(chosen)) return own(chosen);
    if (await entryExists(join(output, "index.html"))) return { designId: cardId, kind: "worktrees" };
    const [only, ...others] = slugs;
    if (only !== undefined && others.length === 0) return own(only);
    if (only !== undefined) return { choices: slugs.map((slug) => ({ ...own(slug), label: slug })) };
  }
  const { designs } = await listRepoDesigns();
  const published = designs.find(({ sourceCardId }) => sourceCardId === cardId);
  const location = published && parseDesignRepoPath(published.repoPath);
  return location ? { designId: studioIdOf(location), kind: "dna" } : null;
}

async function foldersWithIndex(output: string): Promise<string[]> {
  const names = await readdir(output).catch(() => []);
  const found = await Promise.all(names.map((name) => entryExists(join(output, name, "index.html"))));
  return names.filter((_, index) => found[index]);
}

/**
 * Returns the name of the card's output folder, as its board has it. Undefined if the board can't be read. The design
 * is then chosen only by the folders that exist.
 */
async function outputSlugOf(ctx: StoreContext, cardId: string): Promise<string | undefined> {
  const project = await designProject(ctx);
  if (!project) return undefined;
  const card = await ctx
    .getBoardManager(project.slug)
    .then((board) => board.getCard(cardId))
    .catch(() => null);
  return card?.dnaOutputSlug;
}

async function designProject({ registry }: Pick<StoreContext, "registry">): Promise<ProjectWithSlug | null> {
  const projects = await registry.listWithSlugs();
  return projects.find(({ name }) => name === DESIGN_DNA_PROJECT_NAME) ?? null;
}

/**
 * Returns a design of the shared repository, with its card and that card's project. Null if there is no such design, or
 * if no card is recorded for it.
 */
async function repoDesign(
  ctx: Pick<StoreContext, "registry">,
  designId: string,
): Promise<{ design: RepoDesign; cardId: string; project: ProjectWithSlug } | null> {
  const location = parseStudioId(designId);
  const project = location && (await designProject(ctx));
  if (!project) return null;
  const { designs } = await listRepoDesigns();
  const design = designs.find(({ repoPath }) => repoPath === repoPathOf(location));
  return design?.sourceCardId ? { design, cardId: design.sourceCardId, project } : null;
}

/**
 * Returns the card that made a design; null if none is known. The card of a design from the shared repository may have
 * been deleted, or be on another machine's board.
 */
export async function cardForDesign(
  ctx: Pick<AgentsContext, "registry" | "getBoardManager">,
  { designId }: { designId: string },
): Promise<{ slug: string; cardId: string } | null> {
  if (!parseStudioId(designId)) return cardOfFolder(ctx, designId);
  const found = await repoDesign(ctx, designId);
  return found && { slug: found.project.slug, cardId: found.cardId };
}

/**
 * Returns the card of a design that is in the card's own folder. Null if there is none. The design's id is the card's
 * id, sometimes followed by a dot and the name of a subfolder.
 */
async function cardOfFolder(
  ctx: Pick<AgentsContext, "registry" | "getBoardManager">,
  designId: string,
): Promise<{ slug: string; cardId: string } | null> {
  const [cardId = ""] = designId.split(".", 1);
  const project = await designProject(ctx);
  const card = project && (await (await ctx.getBoardManager(project.slug)).getCard(cardId));
  return card ? { slug: project.slug, cardId } : null;
}

export interface ReviewIdentity {
  projectSlug: string;
  designCardId: string;
  version: number;
  clientSlug: string;
  previewUrl: string | null;
}

/** Returns what identifies a design in clients' comments. Null if clients can't comment on it. */
export async function reviewIdentity(
  ctx: Pick<AgentsContext, "registry">,
  { designId }: { designId: string },
): Promise<ReviewIdentity | null> {
  const found = await repoDesign(ctx, designId);
  if (!found || found.design.version === null) return null;
  const { design, cardId, project } = found;
  return {
    projectSlug: project.slug,
    designCardId: cardId,
    version: found.design.version,
    clientSlug: design.client,
    previewUrl: design.previewUrl,
  };
}
