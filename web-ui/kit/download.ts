import { bytesOfBase64 } from "./base64.js";
import { isDesktopApp } from "./desktop-app.js";
import { showToast } from "./toast-store.js";

/** Saves data from the page as a file on the user's machine. */
export function downloadBase64File(base64: string, mimeType: string, fileName: string): void {
  const url = URL.createObjectURL(new Blob([bytesOfBase64(base64)], { type: mimeType }));
  clickInPage(linkTo(url, fileName));
  URL.revokeObjectURL(url);
}

export function downloadTextFile(
  data: string | Uint8Array<ArrayBuffer>,
  mimeType: string,
  fileName: string,
): void {
  const url = URL.createObjectURL(new Blob([data], { type: mimeType }));
  clickInPage(linkTo(url, fileName));
  URL.revokeObjectURL(url);
}

export function downloadBlob(blob: Blob, fileName: string): void {
  const url = URL.createObjectURL(blob);
  clickInPage(linkTo(url, fileName));
  // Don't revoke the address at once, because browsers read a large file only after the click has been handled.
  setTimeout(() => URL.revokeObjectURL(url));
}

function linkTo(url: string, fileName: string): HTMLAnchorElement {
  const link = document.createElement("a");
  link.href = url;
  link.download = fileName;
  return link;
}

function clickInPage(link: HTMLAnchorElement): void {
  document.body.append(link);
  link.click();
  link.remove();
  // A browser shows its downloads itself, but the desktop application doesn't. The notice can't say "Saved", because
  // the page never learns how a download ends.
  if (isDesktopApp()) showToast(`Saving ${link.download} to your Downloads folder.`);
}
