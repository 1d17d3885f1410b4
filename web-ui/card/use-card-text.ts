import { type RefObject, useLayoutEffect, useRef, useState } from "react";
import { withWrittenNotes, writtenNotes } from "../../common/reviews/card-request.js";
import type { CardEdits, TextField } from "../shell/cards/card-edits.js";
import { useKeptState } from "../shell/kept-state.js";
import { caretAfterChange } from "./caret-after-change.js";

type TextElement = HTMLInputElement | HTMLTextAreaElement;

/**
 * Connects a field to a text of the card, which is saved while the user types. The field keeps its own text and is
 * changed only if the card's text differs, so that changes by others don't move the caret.
 */
export function useCardText<Element extends TextElement>(edits: CardEdits, field: TextField, stored: string) {
  // Hide the client's request in the notes. A user who typed right behind its JSON would cut the card off from it.
  const shown = (whole: string) => (field === "notes" ? writtenNotes(whole) : whole);
  const text = shown(useKeptState(edits, ({ texts }) => texts[field]?.text) ?? stored);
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
    /**
     * The props of a `ClashNote`, which asks the user which text to keep. Undefined unless the same text was changed
     * elsewhere.
     */
    clash: isClash
      ? { stored: shown(stored), onKeep: () => edits.insist(field), onGiveUp: () => edits.giveUp(field) }
      : undefined,
    element,
    control: {
      ref: element,
      defaultValue,
      // Not `onChange`, because React leaves out that event if the text returns to the last value that React knows.
      onInput({ currentTarget: { value } }: { currentTarget: { value: string } }) {
        edits.type(field, field === "notes" ? withWrittenNotes(edits.textOf(field), value) : value);
      },
      onBlur: () => edits.leave(field),
    },
  };
}

/**
 * Replaces a field's text. Keeps the caret in place and selects nothing, because the next key press would delete a
 * selection.
 */
function replaceText(element: TextElement, text: string): void {
  const { value, scrollTop, selectionStart, selectionEnd } = element;
  element.value = text;
  // Reads the text from the field again, because the field may have changed the line endings.
  const placeOf = (caret: number | null) => caretAfterChange(value, element.value, caret ?? 0);
  element.setSelectionRange(placeOf(selectionStart), placeOf(selectionEnd));
  element.scrollTop = scrollTop;
}
