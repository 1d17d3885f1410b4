import { DONE_COLUMN, IN_PROGRESS_COLUMN, isInProgress } from "../../../common/records/columns.js";
import type { FocusCardLink } from "../../../common/records/focus-session.js";
import { takenOverBy } from "../../agents/cards/card-owner.js";
import { changeColumn } from "../../agents/cards/change-column.js";
import { whoseWork } from "../../agents/cards/whose-work.js";
import { writeOwner } from "../../agents/cards/write-owner.js";
import { type CardSession, sessionPlace } from "../../agents/session/card-session.js";
import { findAssignment } from "../../agents/session/primary-stamp.js";
import { assertNobodyElseWorks } from "../../agents/session/second-agent.js";
import type { FocusContext } from "../context.js";
import type { TrackedCardOps } from "../manager/tracked-cards.js";

async function openCard(
  ctx: FocusContext,
  { projectSlug, cardId }: FocusCardLink,
): Promise<CardSession | null> {
  const slug = (await ctx.registry.resolveSlug(projectSlug)) ?? projectSlug;
  const project = await ctx.registry.get(slug);
  const card = project && (await (await ctx.getBoardManager(slug)).getCard(cardId));
  return card ? { ...(await sessionPlace(ctx, slug, project, cardId)), card } : null;
}

/** Before a session is spawned: a colleague's agent may work on its card. */
export async function assertCardIsFree(ctx: FocusContext, sessionId: string): Promise<void> {
  const link = (await (await ctx.getFocusStore()).get(sessionId))?.cardLink;
  const session = link && (await openCard(ctx, link));
  if (session) await assertNobodyElseWorks(ctx, { session });
}

/** Names the person at this machine on the card, and keeps here what was written. */
export async function nameTrackedCard(
  ctx: FocusContext,
  sessionId: string,
  link: FocusCardLink,
): Promise<void> {
  const session = await openCard(ctx, link);
  if (!session?.project.cloudSynced || (await findAssignment(ctx, session, "starting"))) return;
  const takenAs = await writeOwner(ctx, session, { replaces: true });
  await (await ctx.getFocusStore()).mutate(sessionId, ({ cardLink }) => {
    if (cardLink?.cardId === link.cardId) cardLink.takenAs = takenAs;
  });
}

/** The session's agent has come. One that a colleague has finished since stays in Done. */
async function takeTrackedCard(ctx: FocusContext, sessionId: string, link: FocusCardLink): Promise<void> {
  const { projectSlug, cardId } = link;
  const card = (await openCard(ctx, link))?.card;
  if (card?.columnId === DONE_COLUMN && takenOverBy(card, link.takenAs)) return;
  await nameTrackedCard(ctx, sessionId, link);
  if (card && isInProgress(card.columnId)) return;
  await changeColumn(ctx, { slug: projectSlug, cardId, toColumnId: IN_PROGRESS_COLUMN, isFocus: true });
}

/** The boards on which sessions track a card, as the manager of the sessions needs them. */
export function trackedCardOps(ctx: FocusContext): TrackedCardOps {
  return {
    async get(link) {
      const session = await openCard(ctx, link);
      if (!session) return null;
      const { columnId, title, prompt, notes, sourceEmail, linkedTask } = session.card;
      const isOthers = link.takenAs
        ? takenOverBy(session.card, link.takenAs) !== null
        : (await whoseWork(ctx, session, session.card)).kind === "taken over";
      return { columnId, title, prompt, notes, sourceEmail, linkedTask, isOthers };
    },
    async move({ projectSlug, cardId }, columnId) {
      await changeColumn(ctx, { slug: projectSlug, cardId, toColumnId: columnId, isFocus: true });
    },
    take: (sessionId, link) => takeTrackedCard(ctx, sessionId, link),
  };
}
