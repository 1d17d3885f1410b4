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

/** An element of another document is no `Element` of this one. */
function linkOf(event: Event): Element | undefined {
  return event
    .composedPath()
    .filter((target): target is Element => "localName" in target)
    .find(({ localName }) => localName === "a" || localName === "area");
}

function openLink(page: Document, link: Element): void {
  const address = (link.getAttribute("href") ?? link.getAttribute("xlink:href") ?? "").trim();
  if (address.startsWith("#")) {
    placeIn(page, address.slice(1))?.scrollIntoView();
  } else if (/^mailto:/i.test(address)) {
    const mail = document.createElement("a");
    mail.href = address;
    mail.target = targetOf(address) ?? "";
    mail.rel = "noopener";
    mail.click();
  } else if (/^(?:https?:)?\/\//i.test(address)) {
    // Without a scheme it would take that of this page.
    const url = webAddress(address, "https://mail.invalid");
    if (url) void openExternalLink(url);
  }
}

function placeIn(page: Document, name: string): Element | undefined {
  const names = spellingsOf(name);
  return Array.from(page.querySelectorAll("[id], a[name]")).find((element) =>
    names.some((each) => each && [element.id, element.getAttribute("name")].includes(each)),
  );
}
