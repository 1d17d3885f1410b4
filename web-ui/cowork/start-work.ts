import { useRef, useState } from "react";
import { errorSentence } from "../kit/error-sentence.js";
import type { Draft } from "../kit/forms/use-draft.js";
import { showToast } from "../kit/toast-store.js";
import { useIsShown } from "../kit/use-is-shown.js";
import { refreshCowork } from "../shell/cowork/cowork-items.js";
import { onceAtATime, useIsUnderWay } from "../shell/under-way.js";

interface Work {
  /**
   * What is typed into the form that asks for it. It ends as a whole, and only once the work has begun: whoever has gone
   * on in the form meanwhile keeps all of it.
   */
  form?: Pick<Draft<object>, "awaitStart">;
  /** What stands beside the fields ends with them. */
  onEmptied?: () => void;
  begin: () => Promise<unknown>;
  startedText: string;
  /** When the server gives no reason. */
  failureText: string;
  /** For a form that shows the reason itself. */
  tellFailure?: (sentence: string) => void;
}

const showFailure = (sentence: string) => showToast(sentence, "error");

/** Starts work that goes on in the background, and tells how that went. False when it did not start. */
export async function startWork(work: Work): Promise<boolean> {
  const { form, begin, startedText, failureText, tellFailure = showFailure } = work;
  const end = form?.awaitStart();
  try {
    await begin();
    if (end?.()) work.onEmptied?.();
    showToast(startedText, "success");
    return true;
  } catch (error) {
    tellFailure(errorSentence(error, failureText));
    return false;
  } finally {
    // What did not start may have left an item that says why.
    void refreshCowork();
  }
}

/** Why the last start from this dialog failed: shown there, or in a notice once it is closed. */
export function useStartFailure() {
  const [failure, setFailure] = useState("");
  const isShown = useIsShown();
  const tellFailure = (sentence: string) => (isShown() ? setFailure(sentence) : showFailure(sentence));
  return { failure, tellFailure };
}

/**
 * Starts work from a dialog, once at a time, and closes the dialog then. Somebody who left it meanwhile has another one
 * open by now: `element` is in the dialog that was left.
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
