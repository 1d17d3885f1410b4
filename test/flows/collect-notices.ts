import type { BrowserContext } from "playwright-core";

/** The elements in which the page informs the user by itself. What an agent is doing right now doesn't count. */
const NOTICES = [
  "[role=status]:not([aria-live=off])",
  "[role=alert]",
  "[aria-live=polite] > *",
  "[aria-label='Missing tools']",
].join();
const DIALOGS = "[role=dialog], [role=alertdialog]";

/**
 * Collects every notice, banner and question that the pages of a context show, however briefly. For a dialog, it
 * collects the title. Call this before loading a page.
 */
export async function collectNotices(context: BrowserContext): Promise<ReadonlySet<string>> {
  const seen = new Set<string>();
  await context.exposeFunction("collect", (text: string) => void seen.add(text));
  await context.addInitScript(
    ([news, dialogs]) => {
      const known = new Set<string>();
      const collect = (text: string) => {
        const words = text.replace(/\s+/g, " ").trim();
        if (words === "" || known.has(words)) return;
        known.add(words);
        Reflect.get(window, "collect")(words);
      };
      const check = () => {
        for (const element of document.querySelectorAll<HTMLElement>(news)) {
          // Some notices are only for screen readers.
          if (element.offsetWidth <= 1) continue;
          // biome-ignore lint/performance/useDomNodeTextContent: `innerText` separates a notice's lines and buttons.
          collect(element.innerText);
        }
        for (const dialog of document.querySelectorAll(dialogs)) {
          const heading = document.getElementById(dialog.getAttribute("aria-labelledby") ?? "");
          collect(`Dialog: ${dialog.getAttribute("aria-label") ?? heading?.textContent}`);
        }
      };
      new MutationObserver(check).observe(document, { childList: true, characterData: true, subtree: true });
    },
    [NOTICES, DIALOGS] as const,
  );
  return seen;
}
