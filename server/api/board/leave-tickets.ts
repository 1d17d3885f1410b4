import { appendCardNote } from "../../../common/card-note.js";
import type { Card } from "../../../common/records/board.js";
import { teamworkTaskOf } from "../../../common/teamwork-task.js";
import { projectKeyOf } from "../../../common/tickets.js";
import { readProjectLinkResult, unreadableLink } from "../../integrations/tickets/project-link.js";
import { once } from "../../lib/once.js";
import type { ProjectBoard } from "../../store/board/board-store.js";
import { platformCloudConfig } from "../../store/cloud/platform-cloud-config.js";
import type { ServerContext } from "../context.js";

/** Returns the card without the tickets that don't belong to the new board. */
export type LeaveTickets = (card: Readonly<Card>) => Promise<Readonly<Card>>;

/**
 * Returns a function that removes a card's ticket if the new board uses another ticket project. Otherwise the former
 * client would be billed for the card's hours. Adds the ticket to the card's notes, because the user may want to close
 * it, or may have moved the card by mistake.
 */
export function ticketsToLeave(
  ctx: ServerContext,
  ...boards: [from: ProjectBoard, to: ProjectBoard]
): LeaveTickets {
  const movedAt = new Date();
  const marrowbyProjects = once(() => Promise.all(boards.map((board) => marrowbyProjectOf(ctx, board))));
  return async (card) => {
    const kept = { ...card };
    const left: string[] = [];
    const taskId = teamworkTaskOf(card);
    const [source, destination] = await Promise.all(boards.map(({ slug }) => ctx.registry.get(slug)));
    if (taskId && source?.teamworkProjectId !== destination?.teamworkProjectId) {
      left.push(`Teamwork #${taskId}`);
      delete kept.teamworkTicketId;
      delete kept.teamworkTicketTitle;
      // Otherwise the hours of an imported card would still go to the task that it was created from.
      if (kept.linkedTask?.provider === "teamwork") delete kept.linkedTask;
    }
    if (card.marrowbyIssueKey) {
      const [old, next] = await marrowbyProjects();
      if (old !== next && projectKeyOf(card.marrowbyIssueKey).toLowerCase() !== next) {
        left.push(card.marrowbyIssueKey);
        delete kept.marrowbyIssueKey;
        delete kept.marrowbyIssueTitle;
      }
    }
    if (left.length === 0) return card;
    const text = `Moved without its ticket, which belongs to the former project: ${left.join(", ")}`;
    return { ...kept, notes: appendCardNote(card.notes, text, movedAt, "Plenara") };
  };
}

/**
 * Returns the key of a board's ticket project in lower case. A link that is switched off counts, too, because it still
 * shows which client the board is for.
 */
async function marrowbyProjectOf(
  { config }: ServerContext,
  { slug }: ProjectBoard,
): Promise<string | undefined> {
  const read = await readProjectLinkResult(platformCloudConfig(config), slug);
  if (read.state === "unreadable") throw unreadableLink(read.reason);
  return read.state === "linked" ? read.link.projectKey?.toLowerCase() : undefined;
}
