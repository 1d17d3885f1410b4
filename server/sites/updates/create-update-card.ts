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
  /**
   * Returns the agent's prompt. The site's pages are already in the worktree, in the folder with the name `outputSlug`.
   */
  prompt(outputSlug: string, worktree: string): string | Promise<string>;
  /** The column's id, or its title. If there is no column with that title, it is created. Defaults to the backlog. */
  columnId?: string;
  columnTitle?: string;
  notes?: string;
  /** Whether a client asked for this change. */
  isFromClient?: boolean;
}

export interface SiteUpdateCard {
  card: Readonly<Card>;
  worktreePath: string;
}

/** The prompt until the card is complete. An agent that is started too early then has nothing to do. */
export const PLACEHOLDER = "This card is still being prepared. There is nothing to do yet.";

/**
 * Creates a card whose agent changes a live website. The card gets its real prompt only when the site's pages are in
 * place.
 */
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
  // Fetch the pages before creating the card, because this can take minutes and the user could start the card in the
  // meantime.
  const build = await fetchSiteBuild(repo, source);

  const board = await ctx.getBoardManager(slug);
  const columnId = await chooseColumn(board, request);
  return withDnaSlugLock(async () => {
    const taken = await takenDnaSlugs(await board.getCards(), repo);
    const outputSlug = uniqueDesignSlug(designSlug(site.clientSlug || site.name), taken);
    let newCard: Readonly<Card> | undefined;
    let worktreePath = "";
    const complete = async (made: Readonly<Card>) => {
      newCard = made;
      await beginSiteBranch(repo, made, outputSlug, build);
      worktreePath = await createWorktree(repo, made.id, DESIGN_BASE_BRANCH);
      const prompt = await request.prompt(outputSlug, worktreePath);
      // Save all fields at once. With only some of them, the card could already be started and would do something else.
      const stored = await board.updateCard(made.id, {
        prompt,
        originalPrompt: prompt,
        dnaOutputSlug: outputSlug,
        siteId: site.id,
        // The title and the client under which the card will publish.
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
      if (newCard) await clearPages(board, repo, newCard);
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

/** Throws if the team board has dropped the new fields. Older team boards only store fields that they know. */
function assertStored(card: Readonly<Card>, outputSlug: string): void {
  if (card.dnaOutputSlug === outputSlug) return;
  throw new RpcError(
    "PRECONDITION_FAILED",
    "The team board did not store this update's folder. Ask whoever runs your team's cloud to bring it up to date, then try again.",
  );
}

/** Deletes a card that never got the site's pages, with everything that was created for it. */
export async function deleteIncompleteCard(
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

/** Deletes the card's pages, unless the card still exists, because it could then be started and needs them. */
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
