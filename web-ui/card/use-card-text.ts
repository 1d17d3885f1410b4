import { type RefObject, useLayoutEffect, useRef, useState } from "react";
import type { CardEdits, TextField } from "../shell/cards/card-edits.js";
import { useKeptState } from "../shell/kept-state.js";

type TextElement = HTMLInputElement | HTMLTextAreaElement;

/**
 * A text of the card that is saved while it is typed. The field keeps its own text, and is only told of another one:
 * what others add to it must not move the caret.
 */
export function useCardText<Element extends TextElement>(edits: CardEdits, field: TextField, stored: string) {
  const text = useKeptState(edits, ({ texts }) => texts[field]?.text) ?? stored;
  const error = useKeptState(edits, ({ failures }) => failures[field]);
  const isClash = useKeptState(edits, ({ clashes }) => clashes[field] === true);
  const element: RefObject<Element | null> = useRef(null);
  const [defaultValue] = useState(text);
  useLayoutEffect(() => {
    if (element.current && element.current.value !== text) replaceText(element.current, text);
  }, [text]);
  return {
    text,
    error: isClash ? undefined : error,
    /** Given when the same words were changed elsewhere, for a `ClashNote`. */
    clash: isClash
      ? { stored, onKeep: () => edits.insist(field), onGiveUp: () => edits.giveUp(field) }
      : undefined,
    element,
    control: {
      ref: element,
      defaultValue,
      // The change event is left out when the text becomes what the library last heard of.
      onInput: (event: { currentTarget: { value: string } }) => edits.type(field, event.currentTarget.value),
      onBlur: () => edits.leave(field),
    },
  };
}

/** The caret stays where it is, and nothing gets selected: the next key would take that out. */
function replaceText(element: TextElement, text: string): void {
  const { value, scrollTop, selectionStart, selectionEnd } = element;
  const [start, end] = [selectionStart, selectionEnd].map((caret) => placeIn(text, value, caret ?? 0));
  element.value = text;
  element.setSelectionRange(start ?? 0, end ?? 0);
  element.scrollTop = scrollTop;
}

/** How many letters around a caret tell its place. */
const NEAR = 20;

/** The place in a changed text with the most of the same letters around it. Those before it count for more: there somebody types. */
function placeIn(text: string, old: string, caret: number): number {
  let best = { place: 0, likeness: -1 };
  for (let place = 0; place <= text.length; place++) {
    let [before, behind] = [0, 0];
    const [mostBefore, mostBehind] = [Math.min(caret, place, NEAR), Math.min(old.length - caret, NEAR)];
    while (before < mostBefore && old[caret - 1 - before] === text[place - 1 - before]) before += 1;
    while (behind < mostBehind && old[caret + behind] === text[place + behind]) behind += 1;
    const likeness = 4 * before + behind;
    const isNearer = Math.abs(place - caret) < Math.abs(best.place - caret);
    if (likeness > best.likeness || (likeness === best.likeness && isNearer)) best = { place, likeness };
  }
  return best.place;
}
