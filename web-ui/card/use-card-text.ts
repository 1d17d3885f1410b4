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
  const element: RefObject<Element | null> = useRef(null);
  const [defaultValue] = useState(text);
  useLayoutEffect(() => {
    if (element.current && element.current.value !== text) replaceText(element.current, text);
  }, [text]);
  return {
    text,
    error,
    element,
    control: {
      ref: element,
      defaultValue,
      onChange: (event: { target: { value: string } }) => edits.type(field, event.target.value),
      onBlur: () => edits.leave(field),
    },
  };
}

function replaceText(element: TextElement, text: string): void {
  const { selectionStart, selectionEnd, scrollTop } = element;
  element.value = text;
  // Without the focus, this would take it in some browsers.
  if (document.activeElement === element) element.setSelectionRange(selectionStart, selectionEnd);
  element.scrollTop = scrollTop;
}
