import { openExternalLink, targetOf, webAddress } from "../../../kit/external-link.js";
import { spellingsOf } from "./spellings-of.js";

/**
 * Opens the links of a mail's document from outside, because the mail itself may not open windows or navigate. Also
 * handles Enter and the middle mouse button. The listeners disappear with the document.
 */
export function followLinks(page: Document): void {
  const follow = (event: MouseEvent) => {
    const link = linkOf(event);
    if (!link) return;
    event.preventDefault();
    // The right button opens the browser's menu.
    if (event.button !== 2) openLink(page, link);
  };
  page.addEventListener("click", follow, true);
  page.addEventListener("auxclick", follow, true);
}

/** Selects everything that can be a link. In some browsers, this includes any part of a formula. */
const LINKS = "a, area, math[*|href], math [*|href]";

/** Finds the link that was clicked. `instanceof Element` doesn't work here, because the link is in another document. */
function linkOf(event: Event): Element | undefined {
  return event
    .composedPath()
    .filter((target): target is Element => "localName" in target)
    .find((element) => element.matches(LINKS));
}

function openLink(page: Document, link: Element): void {
  const address = addressOf(link);
  if (address?.startsWith("#")) {
    findAnchor(page, address.slice(1))?.scrollIntoView();
  } else if (address?.startsWith("mailto:")) {
    const mail = document.createElement("a");
    mail.href = address;
    mail.target = targetOf(address) ?? "";
    mail.rel = "noopener";
    mail.click();
  } else if (address) void openExternalLink(address);
}

/** Returns an anchor in the mail, a mail address or a web address. Null if mails may not open the address. */
function addressOf(link: Element): string | null {
  const address = (link.getAttribute("href") ?? link.getAttribute("xlink:href") ?? "").trim();
  if (address.startsWith("#")) return address;
  if (/^mailto:/i.test(address)) return address.replace(/^mailto/i, "mailto");
  // Without the second argument, an address without a scheme would get the one of this page.
  return /^(?:https?:)?\/\//i.test(address) ? webAddress(address, "https://mail.invalid") : null;
}

/**
 * Whether a mail's links open by themselves. In Safari they must, because it calls no listeners in a frame without
 * scripts, not even this page's own.
 */
export const linksOpenByThemselves = () => navigator.vendor.startsWith("Apple");

/**
 * Makes links that open by themselves lead to the same addresses as `followLinks`, and gives the opened pages no access
 * to this one.
 */
export function restrictLinks(page: Element): void {
  for (const link of page.querySelectorAll(LINKS)) {
    const address = addressOf(link);
    // Links in drawings and formulas can't be restricted by attributes, so they lose their address.
    if (!address || !(link instanceof HTMLElement)) {
      link.removeAttribute("href");
      link.removeAttribute("xlink:href");
      continue;
    }
    link.setAttribute("href", address.replace(/^#/, "about:srcdoc#"));
    link.setAttribute("target", address.startsWith("http") ? "_blank" : "_self");
    link.setAttribute("rel", "noopener");
  }
}

function findAnchor(page: Document, name: string): Element | undefined {
  const names = spellingsOf(name);
  return Array.from(page.querySelectorAll("[id], a[name]")).find((element) =>
    names.some((each) => each && [element.id, element.getAttribute("name")].includes(each)),
  );
}
