import type { KeyboardEvent } from "react";
import { errorSentence } from "../kit/error-sentence.js";
import { showToast } from "../kit/toast-store.js";
import { onceAtATime } from "./under-way.js";
import { forgetSentText } from "./unsent-text.js";

interface Sending {
  /** One text of that name is on its way at a time. */
  name: string;
  /** Where the text was typed. */
  place: string;
  typed: string;
  send: (text: string) => Promise<unknown>;
  failure: string;
}

/**
 * Sends what was typed, and empties its field if that still holds it. All this goes on when the field has gone; what
 * could not be sent stays there.
 */
export async function sendText({ name, place, typed, send, failure }: Sending): Promise<void> {
  const text = typed.trim();
  if (!text) return;
  await onceAtATime(name, async () => {
    try {
      await send(text);
      forgetSentText(place, typed);
    } catch (error) {
      showToast(`${failure}: ${errorSentence(error)}`, "error");
    }
  });
}

/** Cmd+Enter or Ctrl+Enter. */
export function onSendKey(send: (event: KeyboardEvent) => void) {
  return (event: KeyboardEvent) => {
    if (event.key !== "Enter" || !(event.metaKey || event.ctrlKey) || event.nativeEvent.isComposing) return;
    event.preventDefault();
    send(event);
  };
}

/** Enter alone, for fields in which Shift+Enter begins a new line. */
export function onEnterKey(send: () => void) {
  return (event: KeyboardEvent) => {
    if (event.key !== "Enter" || event.shiftKey) return;
    event.preventDefault();
    send();
  };
}
