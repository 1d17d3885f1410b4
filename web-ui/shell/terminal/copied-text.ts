import { bytesOfBase64 } from "../../kit/base64.js";
import { showToast, withdrawToast } from "../../kit/toast-store.js";

/** The maximum length of a clip, which is a copied text that Plenara keeps. */
const MAX_COPY_CHARS = 262_144;
/** The length of `MAX_COPY_CHARS` bytes in Base64. */
const MAX_ENCODED_CHARS = 349_530;

/** Whether a text is worth keeping as a clip. */
export function isCopyableText(text: string): boolean {
  return text.trim() !== "" && text.length <= MAX_COPY_CHARS;
}

/**
 * Returns what a program copies through its terminal (OSC 52). Null if the program asks for the clipboard's content
 * instead, or if the text is empty, too long or invalid.
 */
export function decodeOsc52Payload(payload: string): string | null {
  const separator = payload.indexOf(";");
  const data = payload.slice(separator + 1);
  if (data === "" || data === "?" || data.length > MAX_ENCODED_CHARS) return null;
  try {
    return new TextDecoder().decode(bytesOfBase64(data));
  } catch {
    return null;
  }
}

const OFFER = "copied in a terminal";

/** Copies a text without waiting for the result. */
export function writeToClipboard(text: string, onRefused = () => {}): void {
  // `clipboard` is missing if the page comes from another machine without HTTPS.
  navigator.clipboard?.writeText(text).then(() => withdrawToast(OFFER), onRefused);
}

/**
 * Copies a text without a key press. Most browsers refuse that, so this then offers a button. Otherwise the next paste
 * would insert an older text.
 */
export function offerToClipboard(text: string): void {
  writeToClipboard(text, () =>
    showToast(
      "A program in a terminal has copied a text. Press the button to copy it to your clipboard.",
      "info",
      {
        sticky: true,
        key: OFFER,
        actions: [{ label: "Copy it", run: () => writeToClipboard(text) }],
      },
    ),
  );
}
