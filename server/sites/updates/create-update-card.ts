import { designSlug, designSlugify, uniqueDesignSlug } from "../../../common/designs/slugs.js";
import type { Card } from "../../../common/records/board.js";
import { BACKLOG_COLUMN } from "../../../common/records/columns.js";
import type { DeployedSite } from "../../../common/records/deployed-site.js";
import { createCard } from "../../agents/cards/create-card.js";
import { deleteCard } from "../../agents/cards/delete-card.js";
import { DESIGN_BASE_BRANCH } from "../../agents/git/refs.js";
import { cleanupTaskWorktree, createWorktree } from "../../agents/worktrees/worktrees.js";
import { logFailure } from "../../lib/log.js";
import { RpcError } from "../../lib/rpc-error.js";
import type { ProjectBoard } from "../../store/board/board-store.js";
import type { SitesContext } from "../context.js";
import { takenDnaSlugs, withDnaSlugLock } from "../designs/new-designs.js";
import { siteSource } from "../registry/site-source.js";
import { dnaRepo } from "../repo/repo-name.js";
import { beginSiteBranch, forgetSiteBranch } from "./site-branch.js";
import { fetchSiteBuild } from "./site-build.js";

export interface SiteUpdateRequest {
  title: string;
  /** Gives what the agent is told. The site lies in the worktree by then, in the folder of this name. */
  prompt(outputSlug: string, worktree: string): string | Promise<string>;
  /** The column by its id, or by its title; one of a title that is missing is made. Else the backlog. */
  columnId?: string;
  columnTitle?: string;
  notes?: string;
  /** Whether a client asked for it. */
  isFromClient?: boolean;
}

export interface SiteUpdateCard {
  card: Readonly<Card>;
  worktreePath: string;
}

/** Until everything is there: an agent that is started meanwhile has nothing to do. */
export const PLACEHOLDER = "This card is still being prepared. There is nothing to do yet.";

/** Makes a card whose agent changes a live website. It asks for something only when the site's pages are in place. */
export async function createSiteUpdateCard(
  ctx: SitesContext,
  slug: string,
  site: DeployedSite,
  request: SiteUpdateRequest,
): Promise<SiteUpdateCard> {
  const project = await ctx.registry.get(slug);
  if (!project) throw new Error("The Vediza DAV project is missing.");
  const source = siteSource(site, dnaRepo() ?? null);
  if (!source) throw new Error(`${site.name} has no build in a repo to revise.`);
  const { repoPath: repo } = project;
  // It can take minutes, and a card that waited for it could be started.
  const build = await fetchSiteBuild(repo, source);

  const board = await ctx.getBoardManager(slug);
  const columnId = await chooseColumn(board, request);
  return withDnaSlugLock(async () => {
    const taken = await takenDnaSlugs(await board.getCards(), repo);
    const outputSlug = uniqueDesignSlug(designSlug(site.clientSlug || site.name), taken);
    let begun: Readonly<Card> | undefined;
    let worktreePath = "";
    const complete = async (made: Readonly<Card>) => {
      begun = made;
      await beginSiteBranch(repo, made, outputSlug, build);
      worktreePath = await createWorktree(repo, made.id, DESIGN_BASE_BRANCH);
      const prompt = await request.prompt(outputSlug, worktreePath);
      // All at once: with a part of it, the card could be started and would be another one.
      const stored = await board.updateCard(made.id, {
        prompt,
        originalPrompt: prompt,
        dnaOutputSlug: outputSlug,
        siteId: site.id,
        // Whose it is and what it is called, for the day on which it is published.
        previewTitle: site.name,
        ...(site.clientSlug && { previewClientSlug: designSlugify(site.clientSlug) }),
        ...(request.notes !== undefined && { notes: request.notes }),
        ...(source.kind === "shared" && { dnaRepoPath: source.repoPath }),
      });
      assertStored(stored, outputSlug);
      return stored;
    };
    try {
      const card = await createCard(ctx, {
        slug,
        origin: request.isFromClient ? "siteComment" : "request",
        card: {
          title: request.title,
          prompt: PLACEHOLDER,
          columnId,
          baseRef: DESIGN_BASE_BRANCH,
          model: "opus",
          effort: "high",
          skills: ["dna"],
          autoCommit: true,
        },
        complete,
      });
      return { card, worktreePath };
    } catch (error) {
      if (begun) await clearPages(board, repo, begun);
      throw error;
    }
  });
}

async function chooseColumn(
  board: ProjectBoard,
  { columnId, columnTitle }: SiteUpdateRequest,
): Promise<string> {
  const columns = await board.getColumns();
  if (columnTitle !== undefined) {
    const known = columns.find(({ title }) => title === columnTitle);
    return (known ?? (await board.addColumn(columnTitle, columns.length))).id;
  }
  const wanted = columnId ?? BACKLOG_COLUMN;
  return (columns.find(({ id }) => id === wanted) ?? columns[0])?.id ?? BACKLOG_COLUMN;
}

/** A team board of an older kind drops what it has no place for. */
function assertStored(card: Readonly<Card>, outputSlug: string): void {
  if (card.dnaOutputSlug === outputSlug) return;
  throw new RpcError(
    "PRECONDITION_FAILED",
    "The team board did not store this update's folder. Ask whoever runs your team's cloud to bring it up to date, then try again.",
  );
}

/** Removes a card that never got its site, with all that was made for it. */
export async function takeBack(
  ctx: SitesContext,
  board: ProjectBoard,
  repo: string,
  card: Readonly<Card>,
): Promise<void> {
  await deleteCard(ctx, { slug: board.slug, cardId: card.id }).catch((error: unknown) =>
    logFailure("site-update", `could not delete card ${card.id} after a failed pull`, error),
  );
  await clearPages(board, repo, card);
}

/** A card that is still there may be started, and then needs them. */
async function clearPages(board: ProjectBoard, repo: string, card: Readonly<Card>): Promise<void> {
  const isGone = await board.getCard(card.id).then(
    (left) => left === null,
    () => false,
  );
  if (!isGone) return;
  await cleanupTaskWorktree(repo, card.id).catch((error: unknown) => {
    logFailure("site-update", `the worktree of ${card.id} stays`, error);
  });
  await forgetSiteBranch(repo, card).catch(() => undefined);
}
