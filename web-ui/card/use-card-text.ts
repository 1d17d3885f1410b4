import { type RefObject, useLayoutEffect, useRef, useState } from "react";
import type { CardEdits, TextField } from "../shell/cards/card-edits.js";
import { useKeptState } from "../shell/kept-state.js";
import { caretAfterChange } from "./caret-after-change.js";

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
  element.value = text;
  // Read again, since a field has line ends of its own.
  const placeOf = (caret: number | null) => caretAfterChange(value, element.value, caret ?? 0);
  element.setSelectionRange(placeOf(selectionStart), placeOf(selectionEnd));
  element.scrollTop = scrollTop;
}
