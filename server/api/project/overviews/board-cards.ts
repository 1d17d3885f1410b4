import type { Card } from "../../../../common/records/board.js";
import type { ProjectBoard } from "../../../store/board/board-store.js";

/** An overview of all projects does not wait longer for one of them. */
export const SILENCE_LIMIT_MS = 5_000;

/** Boards that were found silent, until their answer comes after all. */
const silent = new WeakSet<ProjectBoard>();

/**
 * A board's cards, or a failure when it keeps silent. It is not asked again while it still owes an answer: overviews
 * are drawn every few seconds.
 */
export async function boardCards(board: ProjectBoard): Promise<Readonly<Card>[]> {
  if (silent.has(board)) throw silenceOf(board);
  const answer = board.getCards();
  return inTime(answer, () => {
    silent.add(board);
    const hear = () => void silent.delete(board);
    answer.then(hear, hear);
    return silenceOf(board);
  });
}

function silenceOf({ slug }: ProjectBoard): Error {
  return new Error(`The board of ${slug} did not answer within ${SILENCE_LIMIT_MS / 1000} s.`);
}

/** Passes an answer on, or fails with what `giveUp` says when it takes too long. */
export async function inTime<T>(answer: Promise<T>, giveUp: () => Error): Promise<T> {
  let timer: NodeJS.Timeout | undefined;
  const limit = new Promise<never>((_, reject) => {
    timer = setTimeout(() => reject(giveUp()), SILENCE_LIMIT_MS);
  });
  return Promise.race([answer, limit]).finally(() => clearTimeout(timer));
}
