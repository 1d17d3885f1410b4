import type { BrowserContext } from "playwright-core";

/** Where the page tells something by itself. What an agent does at each moment is no news. */
const NEWS = [
  "[role=status]:not([aria-live=off])",
  "[role=alert]",
  "[aria-live=polite] > *",
  "[aria-label='Missing tools']",
].join();
const DIALOGS = "[role=dialog], [role=alertdialog]";

/**
 * Collects every notice, banner and question that the pages of a context show, however short. Of dialogs it takes the
 * title. To be called before a page is loaded.
 */
export async function collectNews(context: BrowserContext): Promise<ReadonlySet<string>> {
  const told = new Set<string>();
  await context.exposeFunction("collect", (text: string) => void told.add(text));
  await context.addInitScript(
    ([news, dialogs]) => {
      const known = new Set<string>();
      const collect = (text: string) => {
        const words = text.replace(/\s+/g, " ").trim();
        if (words === "" || known.has(words)) return;
        known.add(words);
        Reflect.get(window, "collect")(words);
      };
      const look = () => {
        for (const element of document.querySelectorAll<HTMLElement>(news)) {
          // Some are only read out.
          if (element.offsetWidth <= 1) continue;
          // biome-ignore lint/performance/useDomNodeTextContent: it sets a notice's lines and buttons apart.
          collect(element.innerText);
        }
        for (const dialog of document.querySelectorAll(dialogs)) {
          const heading = document.getElementById(dialog.getAttribute("aria-labelledby") ?? "");
          collect(`Dialog: ${dialog.getAttribute("aria-label") ?? heading?.textContent}`);
        }
      };
      new MutationObserver(look).observe(document, { childList: true, characterData: true, subtree: true });
    },
    [NEWS, DIALOGS] as const,
  );
  return told;
}
