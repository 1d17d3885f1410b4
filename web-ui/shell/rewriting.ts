import { useEffect, useEffectEvent } from "react";
import { showToast } from "../kit/toast-store.js";
import { KeptState, useKeptState } from "./kept-state.js";

interface Rewriting {
  isUnderWay: boolean;
  /** The new text, which waits until its field is shown. */
  answer: { sent: string; text: string } | null;
  /** The field's text before it was last replaced. */
  earlier: string | null;
}

const NOTHING: Rewriting = { isUnderWay: false, answer: null, earlier: null };

/** The rewriting of each field's text, by the field's name. */
const works = new Map<string, KeptState<Rewriting>>();

function workOf(field: string): KeptState<Rewriting> {
  const work = works.get(field) ?? new KeptState(NOTHING);
  works.set(field, work);
  return work;
}

/** Call this once the field's text was used or replaced. Ignores a rewritten text that arrives later. */
export function forgetRewriting(field: string): void {
  works.get(field)?.change(NOTHING);
  works.delete(field);
}

/** Call this when the field's text is replaced in another way, so that "Undo" restores the `earlier` text. */
export function keepEarlier(field: string, earlier: string): void {
  workOf(field).change({ earlier });
}

export function useIsRewriting(field: string): boolean {
  return useKeptState(workOf(field), ({ isUnderWay }) => isUnderWay);
}

export function reportKeptText(): void {
  showToast("You continued typing, so your text was not changed.", "info");
}

/**
 * Lets an agent rewrite the text of a field. If the user has changed the text in the meantime, it stays. The result is
 * kept until the field is shown again, so a user who left finds the new text there, and can undo it.
 */
export function useRewriting(field: string, value: string, onChange: (text: string) => void) {
  const work = workOf(field);
  const { isUnderWay, answer, earlier } = useKeptState(work, (now) => now);
  const take = useEffectEvent(({ sent, text }: NonNullable<Rewriting["answer"]>) => {
    if (work.get().answer === null) return;
    work.change({ answer: null });
    if (value !== sent) return reportKeptText();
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
    /** Null if there is nothing to undo. */
    undo:
      earlier === null
        ? null
        : () => {
            work.change({ earlier: null });
            onChange(earlier);
          },
  };
}
