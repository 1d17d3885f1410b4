import { showToast } from "../kit/toast-store.js";

/** A built page names its main script by what is in it. */
const MAIN_SCRIPT = 'script[type="module"][src^="/assets/"]';

/**
 * Whether the server has another page by now than this one. A file that is missing proves nothing, since the server may
 * just be gone.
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

/** Asked when somebody comes back to the window: an update ends the server, and with it what they did here. */
export function tellOfUpdates(): void {
  const told = new AbortController();
  const look = async () => {
    if (!(await isPageOutdated()) || told.signal.aborted) return;
    told.abort();
    showToast("Plenara was updated.", "info", {
      sticky: true,
      actions: [{ label: "Reload", run: () => location.reload() }],
    });
  };
  window.addEventListener("focus", () => void look(), { signal: told.signal });
}
