import type { KeyboardEvent } from "react";
import { errorSentence } from "../kit/error-sentence.js";
import { showToast } from "../kit/toast-store.js";
import { runOnceAtATime } from "./under-way.js";
import { forgetSentText } from "./unsent-text.js";

interface Sending {
  /** Only one text with this name is sent at a time. */
  name: string;
  /** Identifies the field that the text was typed in. */
  textKey: string;
  typed: string;
  send: (text: string) => Promise<unknown>;
  failure: string;
}

/**
 * Sends a text, and then empties its field if it still contains that text. Continues even if the field is no longer
 * shown. A text that couldn't be sent stays in its field.
 */
export async function sendText({ name, textKey, typed, send, failure }: Sending): Promise<void> {
  const text = typed.trim();
  if (!text) return;
  await runOnceAtATime(name, async () => {
    try {
      await send(text);
      forgetSentText(textKey, typed);
    } catch (error) {
      showToast(`${failure}: ${errorSentence(error)}`, "error");
    }
  });
}

/** Returns a handler that calls `send` on Cmd+Enter or Ctrl+Enter. */
export function onSendKey(send: (event: KeyboardEvent) => void) {
  return (event: KeyboardEvent) => {
    if (event.key !== "Enter" || !(event.metaKey || event.ctrlKey) || event.nativeEvent.isComposing) return;
    event.preventDefault();
    send(event);
  };
}

/** Returns a handler that calls `send` on Enter, for fields in which Shift+Enter starts a new line. */
export function onEnterKey(send: () => void) {
  return (event: KeyboardEvent) => {
    if (event.key !== "Enter" || event.shiftKey) return;
    event.preventDefault();
    send();
  };
}
