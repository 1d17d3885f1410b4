import { isObject, parseJson } from "../../../common/json.js";
import { getPkgVersion } from "../../../server/lib/program.js";
import type { Bridge } from "../types.js";
import type { Tab } from "./browser.js";
import { answerEvent, bridgeScript, MENU_CALL, NO_NEW_WINDOWS, OWN_KEYS, OWN_WORLD } from "./page-scripts.js";

/**
 * The permissions that we refuse, otherwise the browser would ask the user for them. `clipboard-write` isn't one of
 * them, because nothing could be copied without it.
 */
const REFUSED = [
  "geolocation",
  "camera",
  "microphone",
  "midi",
  "clipboard-read",
  "local-fonts",
  "window-management",
  "storage-access",
  "idle-detection",
  "display-capture",
  "nfc",
  "payment-handler",
];

/** Sets up what all pages of a tab have in common. Call this before the first one loads. */
export async function prepareTab(tab: Tab, { bridge, onMenuKey }: { bridge?: Bridge; onMenuKey?(): void }) {
  await Promise.all([tab.send("Page.enable"), tab.send("Runtime.enable"), markAsDesktop(tab)]);
  await tab.send("Page.addScriptToEvaluateOnNewDocument", { source: NO_NEW_WINDOWS });
  if (bridge) await addBridge(tab, bridge);
  if (onMenuKey) await watchMenuKey(tab, onMenuKey);
}

/** Lets the page know that it isn't in the user's own browser. */
async function markAsDesktop(tab: Tab): Promise<void> {
  const { userAgent } = await tab.send("Browser.getVersion");
  const marked = `${userAgent} Electron/${getPkgVersion()}`;
  await tab.send("Emulation.setUserAgentOverride", { userAgent: marked });
}

async function watchMenuKey(tab: Tab, onMenuKey: () => void): Promise<void> {
  tab.listen(({ method, params }) => {
    if (method === "Runtime.bindingCalled" && params.name === MENU_CALL) onMenuKey();
  });
  await tab.send("Runtime.addBinding", { name: MENU_CALL, executionContextName: OWN_WORLD });
  await tab.send("Page.addScriptToEvaluateOnNewDocument", { source: OWN_KEYS, worldName: OWN_WORLD });
}

async function addBridge(tab: Tab, { name, calls }: Bridge): Promise<void> {
  const binding = `${name}Call`;
  tab.listen(({ method, params }) => {
    if (method === "Runtime.bindingCalled" && params.name === binding) void answer(String(params.payload));
  });

  async function answer(payload: string): Promise<void> {
    const message = parseJson(payload);
    if (!isObject(message)) return;
    const call = new Map(Object.entries(calls)).get(String(message.call));
    if (!call) return;
    const result = await call().then(
      (answer) => ({ ok: true, answer }),
      () => ({ ok: false }),
    );
    const detail = JSON.stringify({ ...result, id: message.id });
    const event = JSON.stringify(answerEvent(binding));
    const expression = `dispatchEvent(new CustomEvent(${event}, { detail: ${detail} }))`;
    // Ignore errors, because the window may have closed in the meantime, for example after a sign-in.
    await tab.send("Runtime.evaluate", { expression }).catch(() => undefined);
  }

  await tab.send("Runtime.addBinding", { name: binding });
  const source = bridgeScript(binding, name, Object.keys(calls));
  await tab.send("Page.addScriptToEvaluateOnNewDocument", { source });
}

/**
 * Keeps the tab on one origin, whatever links, scripts, forms and redirects request. Frames inside its pages may go
 * anywhere.
 */
export async function stayWithin(
  tab: Tab,
  getOrigin: () => string,
  log: (line: string) => void,
): Promise<void> {
  tab.listen(({ method, params }) => {
    if (method !== "Fetch.requestPaused" || !isObject(params.request)) return;
    const { requestId, frameId } = params;
    const url = String(params.request.url);
    // Only check the page itself, not its frames. Its main frame has the same id as the tab.
    const isAway = frameId === tab.target && originOf(url) !== getOrigin();
    if (isAway) log(`blocked navigation to ${url}`);
    const decision = isAway
      ? tab.send("Fetch.failRequest", { requestId, errorReason: "Aborted" })
      : tab.send("Fetch.continueRequest", { requestId });
    decision.catch(() => undefined);
  });
  await tab.send("Fetch.enable", { patterns: [{ resourceType: "Document" }] });
}

export function originOf(url: string): string {
  return URL.canParse(url) ? new URL(url).origin : "null";
}

/**
 * Allows notifications, and refuses the permissions in `REFUSED`. This is needed at each start, because browsers don't
 * save these choices for us.
 */
export async function settlePermissions(tab: Tab, origin: string): Promise<void> {
  const set = (name: string, setting: "granted" | "denied") =>
    // Ignore errors, because a browser that doesn't know the permission won't ask the user for it either.
    tab.send("Browser.setPermission", { permission: { name }, setting, origin }).catch(() => undefined);
  await Promise.all([set("notifications", "granted"), ...REFUSED.map((name) => set(name, "denied"))]);
}
