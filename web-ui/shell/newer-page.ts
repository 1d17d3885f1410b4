import { showToast } from "../kit/toast-store.js";

/** The page's main script. The build names it after its content, so each version has another name. */
const MAIN_SCRIPT = 'script[type="module"][src^="/assets/"]';

/**
 * Checks whether the server now has a newer version of this page, which has another main script. Returns false if the
 * server can't be reached, because it may just be down.
 */
export async function isPageOutdated(): Promise<boolean> {
  const own = mainScriptOf(document);
  if (!own) return false;
  try {
    const answer = await fetch("/", { cache: "no-store" });
    const page = new DOMParser().parseFromString(await answer.text(), "text/html");
    const newest = page.getElementById("root") && mainScriptOf(page);
    return answer.ok && newest !== null && newest !== own;
  } catch {
    return false;
  }
}

const mainScriptOf = (page: Document) => page.querySelector(MAIN_SCRIPT)?.getAttribute("src") ?? null;

/** Offers to reload the page after an update of Plenara. Checks for one when the user returns to the window. */
export function offerReloadAfterUpdate(): void {
  const known = new AbortController();
  const check = async () => {
    if (!(await isPageOutdated()) || known.signal.aborted) return;
    known.abort();
    showToast("Plenara was updated.", "info", {
      sticky: true,
      actions: [{ label: "Reload", run: () => location.reload() }],
    });
  };
  window.addEventListener("focus", () => void check(), { signal: known.signal });
}
