import { useRef, useState } from "react";
import { isDesktopApp } from "../kit/desktop-app.js";
import { errorSentence } from "../kit/error-sentence.js";
import { openExternalLink } from "../kit/external-link.js";
import { type RpcOutputs, rpc } from "../kit/rpc.js";
import { showToast } from "../kit/toast-store.js";

export type GoogleStatus = RpcOutputs["google"]["status"];

const POLL_MS = 3_000;
const SIGN_IN_LIMIT_MS = 10 * 60_000;
const ADDRESS_LIMIT_MS = 60_000;

/**
 * Opens an empty window that gets its address later, because the browser only lets a page open a window right after a
 * click. The window stays linked to this page, otherwise the page couldn't send it to an address. Null if the browser
 * blocks it.
 */
export function openPendingPopup(): Window | null {
  return window.open("", "_blank", "width=520,height=640,menubar=no,toolbar=no,location=yes");
}

/** Connects the user's Google account, and polls for the result of the sign-in on Google's own page. */
export function useGoogleSignIn() {
  const [fallbackUrl, setFallbackUrl] = useState<string | null>(null);
  const [started, setStarted] = useState<{ before: GoogleStatus | undefined; atMs: number } | null>(null);
  const namelessSinceMs = useRef<number | null>(null);
  const status = rpc.google.status.useQuery(undefined, {
    refetchInterval: ({ state: { data } }) => (isWaiting(data) ? POLL_MS : false),
  });
  const connecting = rpc.google.connectUrl.useMutation();

  function isWaiting(data: GoogleStatus | undefined): boolean {
    const now = Date.now();
    // Compares the objects, because the cache returns the same one until the response changes.
    if (started && started.before === data && now - started.atMs < SIGN_IN_LIMIT_MS) return true;
    if (!data?.connected || data.email) {
      namelessSinceMs.current = null;
      return false;
    }
    namelessSinceMs.current ??= now;
    return now - namelessSinceMs.current < ADDRESS_LIMIT_MS;
  }

  async function connect(): Promise<void> {
    const isDesktop = isDesktopApp();
    const popup = isDesktop ? null : openPendingPopup();
    try {
      const { url } = await connecting.mutateAsync();
      setStarted({ before: status.data, atMs: Date.now() });
      setFallbackUrl(isDesktop || popup ? null : url);
      if (isDesktop) {
        void openExternalLink(url);
        showToast("Opening Google sign-in in your browser…");
      } else if (popup) {
        popup.location.href = url;
      } else {
        showToast("Popup was blocked. Use the link below to open Google sign-in.", "warn");
      }
    } catch (error) {
      popup?.close();
      showToast(errorSentence(error, "Couldn't start the Google sign-in"), "error");
    }
  }

  return { status, connect: () => void connect(), isConnecting: connecting.isPending, fallbackUrl };
}
