import { useEffect, useEffectEvent } from "react";
import { showToast } from "../kit/toast-store.js";
import { KeptState, useKeptState } from "./kept-state.js";

interface Rewriting {
  isUnderWay: boolean;
  /** It waits until its field shows. */
  answer: { sent: string; text: string } | null;
  /** What the field held before the last answer. */
  earlier: string | null;
}

const NOTHING: Rewriting = { isUnderWay: false, answer: null, earlier: null };

/** By the field's name. */
const works = new Map<string, KeptState<Rewriting>>();

function workOf(field: string): KeptState<Rewriting> {
  const work = works.get(field) ?? new KeptState(NOTHING);
  works.set(field, work);
  return work;
}

/** Once the field's text has been used, or another one is there in its place: an answer on its way is not for that. */
export function forgetRewriting(field: string): void {
  works.get(field)?.change(NOTHING);
  works.delete(field);
}

/** Another text has taken this one's place in the field, where "Undo" brings it back. */
export function keepEarlier(field: string, earlier: string): void {
  workOf(field).change({ earlier });
}

export function useIsRewriting(field: string): boolean {
  return useKeptState(workOf(field), ({ isUnderWay }) => isUnderWay);
}

export function tellKeptText(): void {
  showToast("You went on typing, so your text stayed as it is.", "info");
}

/**
 * Has an agent write another text for a field, which takes the place of the one that was there when it was asked for,
 * and of no other. Both belong to the field: who has left it finds the answer there, and the way back.
 */
export function useRewriting(field: string, value: string, onChange: (text: string) => void) {
  const work = workOf(field);
  const { isUnderWay, answer, earlier } = useKeptState(work, (now) => now);
  const take = useEffectEvent(({ sent, text }: NonNullable<Rewriting["answer"]>) => {
    if (work.get().answer === null) return;
    work.change({ answer: null });
    if (value !== sent) return tellKeptText();
    work.change({ earlier: value });
    onChange(text);
  });
  useEffect(() => {
    if (answer) take(answer);
  }, [answer]);
  return {
    isUnderWay,
    ask: async (write: () => Promise<string>, onFailed: (error: unknown) => void): Promise<void> => {
      if (work.get().isUnderWay) return;
      work.change({ isUnderWay: true });
      try {
        const text = await write();
        if (works.get(field) === work) work.change({ answer: { sent: value, text } });
      } catch (error) {
        onFailed(error);
      }
      work.change({ isUnderWay: false });
    },
    /** Null while there is nothing to go back to. */
    undo:
      earlier === null
        ? null
        : () => {
            work.change({ earlier: null });
            onChange(earlier);
          },
  };
}
