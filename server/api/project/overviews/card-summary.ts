/*
 * Asks the team cloud for the card counts of all boards in one request and validates the answer
 * before it becomes a map. `boardStats` uses the map, and reads each board separately if it gets
 * "unsupported" instead.
 */
import { z } from "zod";
import { retryTransient } from "../../../store/board/retry-transient.js";
import { askCloud } from "../../../store/cloud/ask-cloud.js";
import { type DescribeRefusal, describeRefusal, nullIfMissing } from "../../../store/cloud/cloud-error.js";
import type { CloudAccess } from "../../../store/context.js";
import { type BoardCounts, countBoard } from "../../board/count-board.js";
import { SILENCE_LIMIT_MS } from "./board-cards.js";

/**
 * A missing field becomes null, so owners have the same shape whether the cloud sends null or
 * nothing.
 */
const text = z
  .string()
  .nullish()
  .transform((value) => value ?? null);
const counts = z.object({
  inProgress: z.number(),
  review: z.number(),
  total: z.number(),
  activeOwners: z.array(
    z.object({
      primaryAssigneeUserId: z
        .union([z.number(), z.string()])
        .nullish()
        .transform((value) => value ?? null),
      primaryAssigneeName: text,
      primaryAssigneeSub: text,
      assignee: text,
    }),
  ),
});
/**
 * A project with malformed counts gets zeros, so it doesn't make the whole answer fail for the
 * others.
 */
const summary = z.object({
  projects: z.record(
    z.string(),
    counts.catch(() => countBoard([])),
  ),
});

/** Returns the numbers of cards on all boards in the team cloud, by slug. Older clouds don't support this. */
export async function fetchCardSummary(
  cloud: CloudAccess,
): Promise<Map<string, BoardCounts> | "unsupported"> {
  const request = { silenceMs: SILENCE_LIMIT_MS, explain: DESCRIBE_REFUSAL };
  const ask = () => askCloud({ ...cloud }, "/api/cards/summary", summary, request);
  // The second attempt covers a brief failure. Errors that remain reach the caller.
  const answer = await nullIfMissing(retryTransient(ask, { attempts: 2 }));
  return answer ? new Map(Object.entries(answer.projects)) : "unsupported";
}

const DESCRIBE_REFUSAL: DescribeRefusal = (status, body) => `card summary: ${describeRefusal(status, body)}`;
