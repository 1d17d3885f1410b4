import { type RefObject, useEffect, useEffectEvent } from "react";
import { errorSentence } from "../kit/error-sentence.js";
import { topmostModal } from "../kit/layer.js";
import { showToast } from "../kit/toast-store.js";
import { refreshCowork } from "../shell/cowork/cowork-items.js";
import { onceAtATime, useIsUnderWay } from "../shell/under-way.js";

interface StartPlace {
  element: RefObject<HTMLElement | null>;
  onStarted: (itemId: string) => void;
}

/** The places on screen that starts are made from, by name. */
const places = new Map<string, StartPlace>();

const startName = (place: string) => `cowork start ${place}`;

/** Names a form or a field that starts items, for as long as it is on screen. Returns whether its start is under way. */
export function useStartPlace(
  place: string,
  element: RefObject<HTMLElement | null>,
  onStarted: (itemId: string) => void,
): boolean {
  const tell = useEffectEvent(onStarted);
  useEffect(() => {
    const shown: StartPlace = { element, onStarted: (itemId) => tell(itemId) };
    places.set(place, shown);
    return () => {
      if (places.get(place) === shown) places.delete(place);
    };
  }, [place, element]);
  return useIsUnderWay(startName(place));
}

interface Start {
  /** One start at a time is made from it, also by somebody who left it and came back. */
  place: string;
  begin: () => Promise<{ itemId: string }>;
  /** When the server gives no reason. */
  failureText: string;
}

/**
 * Starts an agent on a new item, and shows the item unless the user has gone on to something else. Tells failures
 * itself; false then. Null: one was under way already.
 */
export function startItem({ place, begin, failureText }: Start): Promise<boolean | null> {
  return onceAtATime(startName(place), async () => {
    try {
      const { itemId } = await begin();
      void refreshCowork();
      const shown = places.get(place);
      if (shown && isInFront(shown.element.current)) shown.onStarted(itemId);
      return true;
    } catch (error) {
      // It may have made the item all the same, for another try.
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
