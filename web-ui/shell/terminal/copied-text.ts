import { bytesOfBase64 } from "../../kit/base64.js";
import { showToast, takeBackToast } from "../../kit/toast-store.js";

/** As long as a clip may be. */
const MAX_COPY_CHARS = 262_144;
/** Base64 of as many bytes. */
const MAX_ENCODED_CHARS = 349_530;

/** Worth keeping among the clips. */
export function isCopyableText(text: string): boolean {
  return text.trim() !== "" && text.length <= MAX_COPY_CHARS;
}

/** What a program copies through its terminal (OSC 52); null for its question after the clipboard, and for nonsense. */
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

/** Nobody waits for an answer. */
export function writeToClipboard(text: string, onRefused = () => {}): void {
  // Missing on pages that are served without encryption from another machine.
  navigator.clipboard?.writeText(text).then(() => takeBackToast(OFFER), onRefused);
}

/** For what nobody has pressed a key for: most browsers refuse it then, and the next paste would give something older. */
export function offerToClipboard(text: string): void {
  writeToClipboard(text, () =>
    showToast("A program in a terminal has copied a text. Your browser needs a press to take it.", "info", {
      sticky: true,
      key: OFFER,
      actions: [{ label: "Copy it", run: () => writeToClipboard(text) }],
    }),
  );
}
