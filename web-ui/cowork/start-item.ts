import { type RefObject, useEffect, useEffectEvent } from "react";
import { errorSentence } from "../kit/error-sentence.js";
import { topmostModal } from "../kit/layer.js";
import { showToast } from "../kit/toast-store.js";
import { refreshCowork } from "../shell/cowork/cowork-items.js";
import { runOnceAtATime, useIsUnderWay } from "../shell/under-way.js";

interface StartSource {
  element: RefObject<HTMLElement | null>;
  onStarted: (itemId: string) => void;
}

/** The forms, fields and buttons on the screen that can start an item, by name. */
const sources = new Map<string, StartSource>();

const startName = (startKey: string) => `cowork start ${startKey}`;

/**
 * Registers a form, field or button that starts items, while it is on the screen. Returns whether its start is running.
 */
export function useStartSource(
  startKey: string,
  element: RefObject<HTMLElement | null>,
  onStarted: (itemId: string) => void,
): boolean {
  const report = useEffectEvent(onStarted);
  useEffect(() => {
    const shown: StartSource = { element, onStarted: (itemId) => report(itemId) };
    sources.set(startKey, shown);
    return () => {
      if (sources.get(startKey) === shown) sources.delete(startKey);
    };
  }, [startKey, element]);
  return useIsUnderWay(startName(startKey));
}

interface Start {
  /**
   * The name of the form, field or button. It runs only one start at a time, even if the user leaves it and comes back.
   */
  startKey: string;
  begin: () => Promise<{ itemId: string }>;
  /** Shown if the server gives no reason. */
  failureText: string;
}

/**
 * Starts an agent on a new item, and opens the item unless the user has gone elsewhere. If it fails, tells the user and
 * returns false. Null if another start was still running.
 */
export function startItem({ startKey, begin, failureText }: Start): Promise<boolean | null> {
  return runOnceAtATime(startName(startKey), async () => {
    try {
      const { itemId } = await begin();
      void refreshCowork();
      const shown = sources.get(startKey);
      if (shown && isInFront(shown.element.current)) shown.onStarted(itemId);
      return true;
    } catch (error) {
      // Read the items again, because the server may have created this one anyway. The user can then try again from
      // that item.
      void refreshCowork();
      showToast(errorSentence(error, failureText), "error");
      return false;
    }
  });
}

function isInFront(element: HTMLElement | null): boolean {
  const dialog = topmostModal();
  return element !== null && (!dialog || dialog.contains(element));
}
