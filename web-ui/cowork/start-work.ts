import { useRef } from "react";
import { errorSentence } from "../kit/error-sentence.js";
import { showToast } from "../kit/toast-store.js";
import { refreshCowork } from "../shell/cowork/cowork-items.js";
import { onceAtATime, useIsUnderWay } from "../shell/under-way.js";

interface Work {
  begin: () => Promise<unknown>;
  startedText: string;
  /** When the server gives no reason. */
  failureText: string;
}

/** Starts work that goes on in the background, and tells how that went. False when it did not start. */
export async function startWork({ begin, startedText, failureText }: Work): Promise<boolean> {
  try {
    await begin();
    showToast(startedText, "success");
    return true;
  } catch (error) {
    showToast(errorSentence(error, failureText), "error");
    return false;
  } finally {
    // What did not start may have left an item that says why.
    void refreshCowork();
  }
}

/**
 * Starts work from a dialog, once at a time, and closes the dialog then. Somebody who left it meanwhile has another one
 * open by now: `element` is in the dialog that was left. What was typed ends with its request: see `Draft.save`.
 */
export function useFormStart(name: string, onClose: () => void) {
  const element = useRef<HTMLDivElement>(null);
  const isStarting = useIsUnderWay(name);
  const start = (work: Work) =>
    onceAtATime(name, async () => {
      if ((await startWork(work)) && element.current?.isConnected) onClose();
    });
  return { element, isStarting, start };
}
