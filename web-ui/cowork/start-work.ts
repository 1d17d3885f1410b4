import { useRef, useState } from "react";
import { errorSentence } from "../kit/error-sentence.js";
import type { Draft } from "../kit/forms/use-draft.js";
import { showToast } from "../kit/toast-store.js";
import { useIsShown } from "../kit/use-is-shown.js";
import { refreshCowork } from "../shell/cowork/cowork-items.js";
import { runOnceAtATime, useIsUnderWay } from "../shell/under-way.js";

interface Work {
  /**
   * The draft of the form that starts the work. Emptied once the work has started, unless the user has changed it
   * since.
   */
  form?: Pick<Draft<object>, "awaitStart">;
  /** Called when the form is emptied, to clear what isn't part of its draft. */
  onEmptied?: () => void;
  begin: () => Promise<unknown>;
  startedText: string;
  /** Shown if the server gives no reason. */
  failureText: string;
  /** Shows the error in the form. Defaults to a notice. */
  reportFailure?: (sentence: string) => void;
}

const showFailure = (sentence: string) => showToast(sentence, "error");

/** Starts work that continues in the background. Tells the user whether it has started, and returns that. */
export async function startWork(work: Work): Promise<boolean> {
  const { form, begin, startedText, failureText, reportFailure = showFailure } = work;
  const end = form?.awaitStart();
  try {
    await begin();
    if (end?.()) work.onEmptied?.();
    showToast(startedText, "success");
    return true;
  } catch (error) {
    reportFailure(errorSentence(error, failureText));
    return false;
  } finally {
    // Load the items again even after a failure, because the server may have created one that explains it.
    void refreshCowork();
  }
}

/**
 * Returns the error of the last start from a dialog, and a function that reports an error. If the dialog is closed by
 * then, a notice shows the error.
 */
export function useStartFailure() {
  const [failure, setFailure] = useState("");
  const isShown = useIsShown();
  const reportFailure = (sentence: string) => (isShown() ? setFailure(sentence) : showFailure(sentence));
  return { failure, reportFailure };
}

/**
 * Returns a function that starts work from a dialog, one at a time, and then closes the dialog. The caller must set
 * `element` to an element in the dialog. If that is gone, the user has left, and another dialog that is open now must
 * stay.
 */
export function useFormStart(name: string, onClose: () => void) {
  const element = useRef<HTMLDivElement>(null);
  const isStarting = useIsUnderWay(name);
  const start = (work: Work) =>
    runOnceAtATime(name, async () => {
      if ((await startWork(work)) && element.current?.isConnected) onClose();
    });
  return { element, isStarting, start };
}
