import { BACKLOG_COLUMN } from "../../common/records/columns.js";
import { type RpcOutputs, rpc } from "../kit/rpc.js";
import type { OpenCard } from "./use-open-card.js";

type WorkElsewhere = Extract<RpcOutputs["session"]["whoseWork"], { kind: "elsewhere" }>;

/**
 * Returns who has started the card on another machine, if none of its work is on this one. Null if nobody has, or until
 * that is known.
 */
export function useWorkElsewhere({
  slug,
  cardId,
  columnId,
  project,
  isLive,
}: OpenCard): WorkElsewhere | null {
  const enabled = project?.cloudSynced === true && columnId !== BACKLOG_COLUMN && !isLive;
  const whose = rpc.session.whoseWork.useQuery({ slug, taskId: cardId }, { enabled }).data;
  return enabled && whose?.kind === "elsewhere" ? whose : null;
}
