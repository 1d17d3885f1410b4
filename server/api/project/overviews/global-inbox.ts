import { ownerSubject } from "../../../../common/owner-subject.js";
import { TRASH_COLUMN } from "../../../../common/records/columns.js";
import type { SessionState } from "../../../../common/records/session.js";
import { teamworkTaskOf } from "../../../../common/teamwork-task.js";
import { shownState } from "../../../agents/session/shown-state.js";
import type { ProjectWithSlug } from "../../../store/projects/project-registry.js";
import type { ServerContext } from "../../context.js";
import { listedCards } from "./board-cards.js";

export interface InboxCard {
  projectSlug: string;
  projectName: string;
  cardId: string;
  cardTitle: string;
  cardPrompt: string;
  columnId: string;
  assignee: string | null;
  assigneeSub: string | null;
  updatedAt: string;
  teamworkTicketId: number | null;
  sessionState: SessionState | null;
  /** The id of this machine if the card was started here, otherwise null. */
  sessionMachineId: string | null;
}

/**
 * Returns the cards of all projects, except those in the trash, the last changed first. If a board can't be read, uses
 * its last known cards. Throws only if a board failed and there are no cards at all.
 */
export async function globalInbox(ctx: ServerContext): Promise<InboxCard[]> {
  const projects = await ctx.registry.listWithSlugs();
  const read = await Promise.allSettled(projects.map((project) => inboxCards(ctx, project)));
  const cards = read.flatMap((one) => (one.status === "fulfilled" ? one.value : []));
  const failed = read.find((one) => one.status === "rejected");
  if (failed && cards.length === 0) throw failed.reason;
  return cards.sort((a, b) => (a.updatedAt < b.updatedAt ? 1 : -Number(a.updatedAt > b.updatedAt)));
}

async function inboxCards(ctx: ServerContext, project: ProjectWithSlug): Promise<InboxCard[]> {
  const { slug, name } = project;
  const [cards, sessions] = await Promise.all([
    listedCards(ctx, project),
    ctx.getSessionManager(slug).then((manager) => manager.list()),
  ]);
  const machineId = ctx.config.cloud?.machineId ?? null;
  return cards
    .filter(({ columnId }) => columnId !== TRASH_COLUMN)
    .map((card) => {
      const session = Object.hasOwn(sessions, card.id) ? sessions[card.id] : undefined;
      return {
        projectSlug: slug,
        projectName: name,
        cardId: card.id,
        cardTitle: card.title,
        cardPrompt: card.prompt,
        columnId: card.columnId,
        assignee: card.primaryAssigneeName || card.assignee || null,
        assigneeSub: ownerSubject(card),
        updatedAt: card.updatedAt,
        teamworkTicketId: teamworkTaskOf(card) ?? null,
        sessionState: session ? shownState(ctx, session) : null,
        sessionMachineId: session ? machineId : null,
      };
    });
}
