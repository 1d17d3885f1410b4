import { keepPreviousData, skipToken } from "@tanstack/react-query";
import { useState } from "react";
import type { AllowedFact } from "../../../../common/records/brain-log.js";
import { cloudRead, rpc } from "../../../kit/rpc.js";
import { pageCache } from "../../../shell/page-cache.js";
import { isAllowable, type LogFact } from "./event-texts.js";

export type AllowAnswer = { title: string } & ({ saved: AllowedFact } | { error: string });

export interface FactAllows {
  /** The ids of facts that an admin has allowed. */
  done: ReadonlySet<string>;
  /** Whether loading `done` has finished, even if it failed. */
  ready: boolean;
  answers: ReadonlyMap<string, AllowAnswer>;
  keep(eventId: string, answer: AllowAnswer): void;
  /**
   * Removes all results, or only those for the given entries, because the title of an erased fact must not stay on the
   * screen.
   */
  forget(entryIds?: readonly string[]): void;
}

/** Returns which blocked facts an admin has allowed, and the results of allowing more. Null if `isEnabled` is false. */
export function useFactAllows(facts: readonly LogFact[], since: number, isEnabled = true): FactAllows | null {
  const [answers, setAnswers] = useState<ReadonlyMap<string, AllowAnswer>>(new Map());
  const isAsked = isEnabled && facts.some(isAllowable);
  const query = rpc.brainLog.allowedFacts.useQuery(isAsked ? { since } : skipToken, {
    ...cloudRead,
    placeholderData: keepPreviousData,
  });
  if (!isEnabled) return null;
  const saved = [...answers].flatMap(([id, answer]) => ("saved" in answer ? [id] : []));
  const done = new Set([...(query.data ?? []), ...saved]);
  return {
    done,
    ready: query.isError || (query.isSuccess && !query.isPlaceholderData),
    answers: new Map([...answers].filter(([id, answer]) => "saved" in answer || !done.has(id))),
    keep(id, answer) {
      setAnswers((last) => new Map([...last, [id, answer]]));
      if ("saved" in answer) pageCache.brainLog.allowedFacts.setData({ since }, (ids) => ids && [...ids, id]);
    },
    forget(entryIds) {
      const isGone = (answer: AllowAnswer) =>
        !entryIds || ("saved" in answer && answer.saved.id !== null && entryIds.includes(answer.saved.id));
      setAnswers((last) => new Map([...last].filter(([, answer]) => !isGone(answer))));
    },
  };
}
