import { openExternalLink, targetOf, webAddress } from "../../../kit/external-link.js";
import { spellingsOf } from "./spellings-of.js";

/**
 * Follows the links of a mail's document from outside, since nothing of it may open a window or lead anywhere. By Enter
 * too, and by the middle button. Ends with the document.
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

/** Some browsers take every part of a formula for one. */
const LINKS = "a, area, math[*|href], math [*|href]";

/** An element of another document is no `Element` of this one. */
function linkOf(event: Event): Element | undefined {
  return event
    .composedPath()
    .filter((target): target is Element => "localName" in target)
    .find((element) => element.matches(LINKS));
}

function openLink(page: Document, link: Element): void {
  const address = addressOf(link);
  if (address?.startsWith("#")) {
    placeIn(page, address.slice(1))?.scrollIntoView();
  } else if (address?.startsWith("mailto:")) {
    const mail = document.createElement("a");
    mail.href = address;
    mail.target = targetOf(address) ?? "";
    mail.rel = "noopener";
    mail.click();
  } else if (address) void openExternalLink(address);
}

/** A place in the mail, a mail address or one of the web. Null for what no mail may open. */
function addressOf(link: Element): string | null {
  const address = (link.getAttribute("href") ?? link.getAttribute("xlink:href") ?? "").trim();
  if (address.startsWith("#")) return address;
  if (/^mailto:/i.test(address)) return address.replace(/^mailto/i, "mailto");
  // Without a scheme it would take that of this page.
  return /^(?:https?:)?\/\//i.test(address) ? webAddress(address, "https://mail.invalid") : null;
}

/** Safari calls no listener in a frame without scripts, not even this page's own. A mail's links open by themselves there. */
export const openByThemselves = () => navigator.vendor.startsWith("Apple");

/** For such links: they lead where `followLinks` would, and what they open gets no hold on this page. */
export function tameLinks(page: Element): void {
  for (const link of page.querySelectorAll(LINKS)) {
    const address = addressOf(link);
    // Those of drawings and formulas give one away, whatever they say.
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

function placeIn(page: Document, name: string): Element | undefined {
  const names = spellingsOf(name);
  return Array.from(page.querySelectorAll("[id], a[name]")).find((element) =>
    names.some((each) => each && [element.id, element.getAttribute("name")].includes(each)),
  );
}
