/*
 * Runs a Chrome process with a temporary profile and controls it over two extra pipes to find out
 * which headings a page shows. Once Chrome has answered a first command, each measurement opens a
 * tab, loads the URL, lets the page settle and evaluates a script in it. All tabs share one pipe,
 * and events reach the right tab by their session id. Starting, loading and measuring each have a
 * time limit, and the caller must close the browser to end the process.
 */
import { type ChildProcess, spawn } from "node:child_process";
import { rm } from "node:fs/promises";
import { Duplex } from "node:stream";
import { z } from "zod";
import { makeBrowserTemp } from "../../lib/process/browser-folder.js";
import { type BrowserEvent, type BrowserPipe, openBrowserPipe } from "../../lib/process/browser-pipe.js";
import { killGroup, whenEnded } from "../../lib/process/child-start.js";
import { wait } from "../../lib/wait.js";
import { type HeadingMark, MEASURE_HEADINGS } from "./measure-headings.js";

const START_LIMIT_MS = 15_000;
const LOAD_LIMIT_MS = 30_000;
/**
 * Has to stay above the script's own waiting time: it handles up to 40 headings and pauses 700 ms
 * at each, which makes 28 seconds.
 */
const MEASURE_LIMIT_MS = 60_000;
const KILL_GRACE_MS = 5_000;
/** Gives the page's opening animations time to finish. */
const SETTLE_MS = 5_000;

const SCREEN = { width: 1440, height: 900, deviceScaleFactor: 1, mobile: false };

const measuredSchema = z.object({
  status: z.number(),
  marks: z.array(z.object({ key: z.string(), visible: z.boolean() })),
});

export interface HeadlessBrowser {
  /** Returns the headings of a page. Throws if it can't be read. */
  measure(url: string): Promise<HeadingMark[]>;
  close(): Promise<void>;
}

export interface ChromeTimes {
  settleMs?: number;
  loadLimitMs?: number;
  measureLimitMs?: number;
}

/** Starts Chrome without a window. Closing it deletes the temporary profile. */
export async function openHeadlessChrome(chrome: string, times: ChromeTimes = {}): Promise<HeadlessBrowser> {
  const profile = await makeBrowserTemp(chrome, "voxbury-live-check-");
  // With `--remote-debugging-pipe`, Chrome reads commands from descriptor 3 and writes answers to
  // descriptor 4, so the positions in `stdio` matter. Outside Windows, `detached` gives Chrome its
  // own process group, so that its helper processes can be ended with it.
  const child = spawn(
    chrome,
    [
      "--headless=new",
      "--remote-debugging-pipe",
      `--user-data-dir=${profile}`,
      "--use-mock-keychain",
      "--password-store=basic",
      "--no-first-run",
      "--no-default-browser-check",
      "--hide-scrollbars",
      "about:blank",
    ],
    {
      stdio: ["ignore", "ignore", "ignore", "pipe", "pipe"],
      detached: process.platform !== "win32",
    },
  );
  const exited = whenEnded(child);
  // The order matters: a Chrome that still runs could write to the profile while it is being
  // deleted. A profile that can't be deleted doesn't make closing fail.
  const close = async () => {
    if (!killGroup(child.pid, process.platform)) child.kill("SIGKILL");
    await Promise.race([exited, wait(KILL_GRACE_MS, { unref: true })]);
    await rm(profile, { recursive: true, force: true, maxRetries: 3, retryDelay: 200 }).catch(
      () => undefined,
    );
  };
  try {
    const pipe = pipeOf(child);
    // A successful spawn doesn't show that Chrome works, so the answer to a simple command is the
    // proof.
    await within(pipe.send("Browser.getVersion"), START_LIMIT_MS, "Chrome did not start");
    const tabs = openTabs(pipe);
    return { measure: (url) => measure(tabs, url, times), close };
  } catch {
    await close();
    throw new Error("Chrome did not start");
  }
}

function pipeOf({ stdio: [, , , commands, answers] }: ChildProcess): BrowserPipe {
  if (!(commands instanceof Duplex && answers instanceof Duplex)) throw new Error("Chrome has no pipe");
  return openBrowserPipe(commands, answers);
}

interface Tab {
  send: BrowserPipe["send"];
  /** Resolves at the page's next event with this name. */
  next(method: string): Promise<unknown>;
  close(): void;
}

type OpenTab = () => Promise<Tab>;

/** Opens each page in its own tab, so that a page that hangs doesn't block the others. */
function openTabs(pipe: BrowserPipe): OpenTab {
  const listeners = new Map<string, (event: BrowserEvent) => void>();
  pipe.listen((event) => listeners.get(event.session)?.(event));
  return async () => {
    const { targetId } = await pipe.send("Target.createTarget", { url: "about:blank" });
    const attached = await pipe.send("Target.attachToTarget", { targetId, flatten: true });
    const session = String(attached.sessionId);
    // Holds one resolver for each event name. A second `next` for the same name replaces the
    // first, whose promise then never resolves.
    const waiting = new Map<string, () => void>();
    const send: Tab["send"] = (method, params) => pipe.send(method, params, session);
    listeners.set(session, ({ method }) => {
      waiting.get(method)?.();
      // Accept every dialog, because an open one blocks the page.
      if (method === "Page.javascriptDialogOpening") {
        send("Page.handleJavaScriptDialog", { accept: true }).catch(() => undefined);
      }
    });
    return {
      send,
      next: (method) => new Promise<void>((resolve) => waiting.set(method, resolve)),
      close() {
        listeners.delete(session);
        pipe.send("Target.closeTarget", { targetId }).catch(() => undefined);
      },
    };
  };
}

async function measure(openTab: OpenTab, url: string, times: ChromeTimes): Promise<HeadingMark[]> {
  const { settleMs = SETTLE_MS, loadLimitMs = LOAD_LIMIT_MS, measureLimitMs = MEASURE_LIMIT_MS } = times;
  const tab = await openTab();
  try {
    await tab.send("Page.enable");
    await tab.send("Emulation.setDeviceMetricsOverride", SCREEN);
    // Created before the navigation, because `next` sees only later events and a fast page could
    // finish loading first.
    const loaded = tab.next("Page.loadEventFired");
    const load = async () => {
      // A failed connection comes back as `errorText` and not as a rejection. An HTTP error such
      // as 404 still loads a page, so it is caught by the status below.
      const { errorText } = await tab.send("Page.navigate", { url });
      if (errorText) throw new Error(`${url} did not load: ${errorText}`);
      await loaded;
    };
    await within(load(), loadLimitMs, `${url} did not finish loading`);
    await wait(settleMs);
    const unreadable = `the check could not read ${url}`;
    const script = { expression: MEASURE_HEADINGS, awaitPromise: true, returnByValue: true };
    const answer = await within(tab.send("Runtime.evaluate", script), measureLimitMs, unreadable);
    // `Object` turns a missing result into an empty object, so a script that failed ends in the
    // error below and not in a `TypeError`.
    const { data } = measuredSchema.safeParse(Object(answer.result).value);
    if (!data) throw new Error(unreadable);
    // Refuse an error page, because its headings say nothing about the site.
    if (data.status >= 400) throw new Error(`${url} answered ${data.status}`);
    return data.marks;
  } finally {
    tab.close();
  }
}

/**
 * Only stops waiting at the limit and doesn't cancel the task. The caller has to clean up, as
 * `measure` does by closing its tab.
 */
async function within<T>(task: Promise<T>, limitMs: number, message: string): Promise<T> {
  let timer: NodeJS.Timeout | undefined;
  const late = new Promise<never>((_, reject) => {
    timer = setTimeout(() => reject(new Error(message)), limitMs);
  });
  try {
    return await Promise.race([task, late]);
  } finally {
    clearTimeout(timer);
  }
}
