import type { AnchorHTMLAttributes } from "react";
import { isDesktopApp } from "./desktop-app.js";
import { showToast } from "./toast-store.js";

/** Schemes that a page may open by itself. */
const WEB_SCHEMES = ["http:", "https:"];

/**
 * Opens an address in the user's browser: through the server, since the desktop window is none, else from here.
 * Never fails; an address that is no web address is not opened.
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
    // The server is gone; the page can still do it.
  }
  const open = () => void window.open(address, "_blank", "noopener");
  // Some seconds after the press that asked for it, browsers let a page open nothing any more.
  if (navigator.userActivation?.isActive ?? true) return open();
  const actions = [{ label: "Open it", run: open }];
  showToast(`${new URL(address).host} is ready.`, "info", { sticky: true, key: `open ${address}`, actions });
}

/** The full address, which is all that the server accepts; null for what no page should open. */
export function webAddress(url: string, base: string): string | null {
  try {
    const address = new URL(url, base);
    return WEB_SCHEMES.includes(address.protocol) ? address.href : null;
  } catch {
    return null;
  }
}

/**
 * Where a link opens that the page doesn't follow itself. The desktop window opens no other one, and a mail address leads to
 * the mail program. In a browser it may lead to a mail service, which would take the page's place.
 */
export function targetOf(href: string): string | undefined {
  return /^mailto:/i.test(href) && isDesktopApp() ? undefined : "_blank";
}

export interface ExternalLinkProps extends AnchorHTMLAttributes<HTMLAnchorElement> {
  href: string;
}

export function ExternalLink({ href, onClick, ...rest }: ExternalLinkProps) {
  return (
    <a
      {...rest}
      href={href}
      target={targetOf(href)}
      rel="noopener noreferrer"
      onClick={(event) => {
        onClick?.(event);
        const isPlain =
          event.button === 0 && !event.metaKey && !event.ctrlKey && !event.shiftKey && !event.altKey;
        // A mail address is the browser's business.
        if (event.defaultPrevented || !isPlain || !webAddress(href, location.href)) return;
        event.preventDefault();
        void openExternalLink(href);
      }}
    />
  );
}
