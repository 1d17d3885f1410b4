import { skipToken } from "@tanstack/react-query";
import { useCallback, useEffect, useRef } from "react";
import { DONE_COLUMN, isClosed } from "../../../common/records/columns.js";
import { type RpcOutputs, rpc } from "../../kit/rpc.js";
import { withdrawToast } from "../../kit/toast-store.js";
import { startName } from "../cards/start-card.js";
import { completionName, handedBackName, timeLogName, unmergedName } from "../completion/completing.js";
import { pushName } from "../completion/handle-outcome.js";
import type { ProjectCards, SessionMap } from "../project-records.js";
import { publishName } from "../publish/publish-design.js";
import type { ProjectData } from "./project-data.js";

/**
 * Removes notices about a card or a branch that are no longer true, because another window, an agent or a colleague has
 * changed something.
 */
export function useOutdatedNotices(project: string | null, data: ProjectData): void {
  const { sessionMap, cards, hasAllCards } = data;
  useNoticeRemoval(project, sessionMap, untrueBySessions);
  useNoticeRemoval(project, hasAllCards ? cards : undefined, untrueByCards);
  // The bar polls this status, so only the cached one is read here.
  const input = project === null ? skipToken : { slug: project };
  const status = rpc.project.gitStatus.useQuery(input, { enabled: false }).data;
  const untrueByStatus = useCallback(
    ({ branch, isSentUp }: Status) => (project && branch && isSentUp ? [now(pushName(project, branch))] : []),
    [project],
  );
  useNoticeRemoval(project, status, untrueByStatus);
}

type Status = RpcOutputs["project"]["gitStatus"];

/** Something that has become true, and the key of the notice that it makes outdated. */
interface Fact {
  name: string;
  untrue: string;
}

const now = (untrue: string, since = ""): Fact => ({ name: untrue + since, untrue });

const untrueBySessions = (sessions: SessionMap) =>
  Object.values(sessions).flatMap(({ taskId, state, stateSince, startedAt, timeLogged }) => [
    ...(state === "running" ? [now(startName(taskId))] : []),
    // These states also prove that the agent could start, even if it started and finished while the page was hidden.
    ...(state === "review" || state === "completed" ? [now(startName(taskId), startedAt)] : []),
    ...(state === "review" ? [now(handedBackName(taskId), stateSince)] : []),
    ...(timeLogged ? [now(timeLogName(taskId))] : []),
  ]);

const untrueByCards = (cards: NonNullable<ProjectCards>) =>
  cards.flatMap(({ id, columnId, previewPublishedAt }) => [
    ...(isClosed(columnId) ? [now(startName(id)), now(completionName(id)), now(handedBackName(id))] : []),
    ...(columnId === DONE_COLUMN ? [] : [now(unmergedName(id))]),
    ...(previewPublishedAt ? [now(publishName(id), previewPublishedAt)] : []),
  ]);

/**
 * Removes the notices that have become outdated since the last read of the project's list. A fact that was already true
 * removes nothing, because the notice may be newer: for example, merging a card can fail after the card was moved to
 * Done.
 */
function useNoticeRemoval<List>(
  project: string | null,
  list: List | undefined,
  factsOf: (list: List) => Fact[],
): void {
  const known = useRef(new Map<string | null, ReadonlySet<string>>()).current;
  useEffect(() => {
    if (!list) return;
    const facts = factsOf(list);
    const before = known.get(project);
    if (before) for (const { name, untrue } of facts) if (!before.has(name)) withdrawToast(untrue);
    known.set(project, new Set(facts.map(({ name }) => name)));
  }, [project, list, factsOf, known]);
}
