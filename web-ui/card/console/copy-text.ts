/*
 * Writes text to the clipboard and reports either outcome in a toast, so callers needn't handle a
 * rejection.
 */
import { showToast } from "../../kit/toast-store.js";

export async function copyText(text: string): Promise<void> {
  try {
    await navigator.clipboard.writeText(text);
    showToast("Copied", "success");
  } catch {
    showToast("Copy failed", "error");
  }
}
