import { useState } from "react";
import type { BrainLogRemoval } from "../../../../common/records/brain-log.js";
import { longCall, server } from "../../../kit/rpc.js";
import { invalidateBrainViews, isOutcomeUnknown, mutationErrorText } from "../changes.js";
import { goneSentence, removalResultText } from "./removal-texts.js";

export interface StayedEntry {
  id: string;
  title: string;
  error: string;
  /** Whether the entry may have been removed anyway. */
  unknown: boolean;
}

interface GoneEntry {
  id: string;
  /**
   * Whether the same fact can return. Missing if the entry was already gone after an attempt with an unknown result.
   */
  canReturn?: boolean;
}

export interface EntryRemoval {
  busy: boolean;
  error: string | null;
  stayed: readonly StayedEntry[];
  gone: readonly GoneEntry[];
  /** Says what was removed so far. Shown after the dialog has closed. */
  doneText: string;
  send(requests: readonly BrainLogRemoval[], isErase: boolean): Promise<void>;
}

interface RemovalEvents {
  titleOf: (id: string) => string;
  onGone: (ids: string[]) => void;
  onDone: (text: string) => void;
}

/**
 * Returns `send`, which removes entries, and the results. If the connection fails, the cloud may have removed an entry
 * anyway. So the user can try again, and the entry counts as removed if it no longer exists.
 */
export function useEntryRemoval({ titleOf, onGone, onDone }: RemovalEvents): EntryRemoval {
  const [busy, setBusy] = useState(false);
  const [error, setError] = useState<string | null>(null);
  const [stayed, setStayed] = useState<readonly StayedEntry[]>([]);
  const [gone, setGone] = useState<readonly GoneEntry[]>([]);
  const [wasErase, setErase] = useState(false);

  const send = async (requests: readonly BrainLogRemoval[], isErase: boolean) => {
    setBusy(true);
    setError(null);
    setErase(isErase);
    const left: StayedEntry[] = [];
    const went: GoneEntry[] = [];
    const wasUnknown = (id: string) => stayed.some((entry) => entry.id === id && entry.unknown);
    for (const request of requests) {
      try {
        const answer = await server.brainLog.remove.mutate(request, longCall);
        went.push(...(answer?.erased ?? answer?.removed?.map((id) => ({ id, canReturn: false })) ?? []));
        for (const { id, error: reason } of answer?.failed ?? []) {
          if (reason === "Entry not found." && wasUnknown(id)) went.push({ id });
          else left.push({ id, title: titleOf(id), error: reason, unknown: false });
        }
      } catch (reason) {
        const text = mutationErrorText(reason);
        const isUnknown = isOutcomeUnknown(reason);
        const isFirst = stayed.length === 0 && gone.length === 0 && left.length === 0 && went.length === 0;
        if (isFirst && !isUnknown) {
          setError(text);
          break;
        }
        for (const id of request.ids)
          left.push({ id, title: titleOf(id), error: text, unknown: isUnknown || wasUnknown(id) });
      }
    }
    setBusy(false);
    // Don't wait until the lists are loaded again. That may take seconds, and by then the user may have opened another
    // entry.
    void invalidateBrainViews({ isErased: isErase });
    if (went.length > 0) onGone(went.map(({ id }) => id));
    if (went.length + left.length === 0) return;
    const all = [...gone, ...went];
    setGone(all);
    setStayed(left);
    if (left.length === 0) onDone(textOf(all, isErase));
  };
  return { busy, error, stayed, gone, doneText: textOf(gone, wasErase), send };
}

function textOf(gone: readonly GoneEntry[], isErased: boolean): string {
  if (gone.some(({ canReturn }) => canReturn === undefined)) return goneSentence(gone.length);
  return removalResultText(isErased, gone.length, gone.filter(({ canReturn }) => canReturn).length);
}
