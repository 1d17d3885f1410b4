import type { AnchorHTMLAttributes } from "react";
import { isDesktopApp } from "./desktop-app.js";
import { showToast } from "./toast-store.js";

/** The schemes of the addresses that the page may open. */
const WEB_SCHEMES = ["http:", "https:"];

/**
 * Opens an address in the user's browser. Asks the server to do it, because the desktop application's window isn't a
 * browser. If that fails, the page opens the address, or shows a notice with a button for it. Ignores anything but web
 * addresses. Never throws.
 */
export async function openExternalLink(url: string): Promise<void> {
  const address = webAddress(url, location.href);
  if (!address) return;
  try {
    const response = await fetch("/trpc/config.openLink", {
      method: "POST",
      headers: { "content-type": "application/json" },
      body: JSON.stringify({ url: address }),
    });
    if (response.ok) return;
  } catch {
    // The server doesn't respond, but the page can still open the address.
  }
  const open = () => void window.open(address, "_blank", "noopener");
  // A few seconds after the user's click, browsers no longer let a page open a window, so ask for another click.
  if (navigator.userActivation?.isActive ?? true) return open();
  const actions = [{ label: "Open it", run: open }];
  showToast(`${new URL(address).host} is ready.`, "info", { sticky: true, key: `open ${address}`, actions });
}

/** Returns the full address, because the server accepts no other. Null if it isn't a web address. */
export function webAddress(url: string, base: string): string | null {
  try {
    const address = new URL(url, base);
    return WEB_SCHEMES.includes(address.protocol) ? address.href : null;
  } catch {
    return null;
  }
}

/**
 * Returns the `target` attribute for a link. In the desktop application, a mail address opens the mail program and
 * needs no target. In a browser, it may open a mail website, which would otherwise replace the page.
 */
export function targetOf(href: string): string | undefined {
  return /^mailto:/i.test(href) && isDesktopApp() ? undefined : "_blank";
}

export interface ExternalLinkProps extends AnchorHTMLAttributes<HTMLAnchorElement> {
  href: string;
}

/** Looks like a link within a sentence, unless `className` gives it another look. */
export function ExternalLink({ href, onClick, className = "sentence-link", ...rest }: ExternalLinkProps) {
  return (
    <a
      {...rest}
      className={className}
      href={href}
      target={targetOf(href)}
      rel="noopener noreferrer"
      onClick={(event) => {
        onClick?.(event);
        const isPlain =
          event.button === 0 && !event.metaKey && !event.ctrlKey && !event.shiftKey && !event.altKey;
        // Leave mail addresses to the browser, and clicks with a modifier key.
        if (event.defaultPrevented || !isPlain || !webAddress(href, location.href)) return;
        event.preventDefault();
        void openExternalLink(href);
      }}
    />
  );
}
