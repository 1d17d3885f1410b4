import { appendCardNote } from "../../../common/card-note.js";
import { errorMessage, log } from "../../lib/log.js";
import type { ProjectBoard } from "../../store/board/board-store.js";
import { writeNotice } from "./notices.js";

export interface CardFailure {
  slug: string;
  board: ProjectBoard;
  cardId: string;
  issueKey: string;
  message: string;
}

type FailureKind = "status" | "time";

const TAGS: Record<FailureKind, string> = { status: "marrowby-sync", time: "time-auto-log" };
const AUTHORS: Record<FailureKind, string> = { status: "Marrowby", time: "Time" };

/** Reports a failure that happened in the background, with a badge on the card and in its notes. Never throws. */
export async function noteOnCard(kind: FailureKind, failure: CardFailure): Promise<void> {
  const { slug, board, cardId, issueKey, message } = failure;
  const report = (text: string) => log(TAGS[kind], `${slug}/${cardId}: ${text}`, "warn");
  report(message);
  // If the card was deleted, add no notice. Another card may get its id, and this failure has nothing to do with that
  // card.
  const card = await board.getCard(cardId).catch(() => undefined);
  if (card === null) return;
  const now = new Date();
  try {
    await writeNotice(slug, cardId, kind, { issueKey, message, at: now.toISOString() });
  } catch (error) {
    report(`notice not saved: ${errorMessage(error)}`);
  }
  // A ticket that can't follow its card fails at each move, so that is noted once. Missing hours are noted each time.
  const isKnown = (notes = "") => kind === "status" && notes.includes(message);
  if (isKnown(card?.notes)) return;
  try {
    await board.changeNotes(cardId, (notes) =>
      isKnown(notes) ? notes : appendCardNote(notes, message, now, AUTHORS[kind]),
    );
  } catch (error) {
    report(`note not saved: ${errorMessage(error)}`);
  }
}
