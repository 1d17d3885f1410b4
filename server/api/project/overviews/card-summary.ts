import { z } from "zod";
import { retryTransient } from "../../../store/board/retry-transient.js";
import { cloudFetch, withSilenceLimit } from "../../../store/cloud/cloud-fetch.js";
import { withoutTrailingSlashes } from "../../../store/cloud/platform-cloud-config.js";
import type { CloudAccess } from "../../../store/context.js";
import { type BoardCounts, countBoard } from "../../board/count-board.js";
import { SILENCE_LIMIT_MS } from "./board-cards.js";

const MAX_REASON_CHARACTERS = 200;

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
const summary = z.object({
  projects: z.record(
    z.string(),
    counts.catch(() => countBoard([])),
  ),
});

/** The counts of all boards in the team cloud by slug; an older cloud does not have them. */
export async function fetchCardSummary({
  workersUrl,
  apiToken,
}: CloudAccess): Promise<Map<string, BoardCounts> | "unsupported"> {
  const url = `${withoutTrailingSlashes(workersUrl)}/api/cards/summary`;
  const access = { apiToken };
  return withSilenceLimit(
    (signal) =>
      retryTransient(
        async () => {
          const response = await cloudFetch(access, url, { signal });
          if (response.status === 404) return "unsupported";
          if (response.ok) return new Map(Object.entries(summary.parse(await response.json()).projects));
          const reason = (await response.text()).slice(0, MAX_REASON_CHARACTERS);
          throw new Error(`card summary: HTTP ${response.status}: ${reason}`);
        },
        { attempts: 2 },
      ),
    SILENCE_LIMIT_MS,
  );
}
