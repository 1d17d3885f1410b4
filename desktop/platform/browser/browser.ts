import { type ChildProcess, spawn } from "node:child_process";
import { randomUUID } from "node:crypto";
import { Duplex } from "node:stream";
import { isObject } from "../../../common/json.js";
import {
  type BrowserAnswer,
  type BrowserEvent,
  openBrowserPipe,
} from "../../../server/lib/process/browser-pipe.js";
import { whenEnded } from "../../../server/lib/process/child-start.js";
import { wait } from "../../../server/lib/wait.js";
import { browserArguments, emptyPage } from "./browser-arguments.js";

/** Thrown if no window can be opened. A message box can't be shown either then, because it needs a window too. */
export class NoWindowError extends Error {
  override name = "NoWindowError";
}

export const hasDisplay = (env = process.env) =>
  process.platform !== "linux" || Boolean(env.DISPLAY || env.WAYLAND_DISPLAY);

/** One page in a window of its own. */
export interface Tab {
  target: string;
  send(method: string, params?: BrowserAnswer): Promise<BrowserAnswer>;
  listen(listener: (event: BrowserEvent) => void): void;
  /** Resolves when the tab is gone: "crashed" if its browser crashed, otherwise "closed". */
  closed: Promise<"closed" | "crashed">;
  isClosed(): boolean;
}

export interface BrowserOptions {
  executable: string;
  profileDir: string;
  ports: readonly number[];
  env?: NodeJS.ProcessEnv;
}

interface OpenTab extends Tab {
  emit(event: BrowserEvent): void;
  end(how: "closed" | "crashed"): void;
}

interface Running {
  child: ChildProcess;
  send: ReturnType<typeof openBrowserPipe>["send"];
  tabs: Map<string, OpenTab>;
  exited: Promise<void>;
  /** Whether we are ending the browser. Its end then doesn't count as a crash. */
  isEnding: boolean;
}

const START_LIMIT_MS = 30_000;
/** How long to wait for the browser to end by itself after its last window has closed. On macOS, it never does. */
const END_GRACE_MS = 2_000;
const KILL_GRACE_MS = 2_000;
/** How long to wait for the last requests of a closed page, if another window keeps the browser running. */
const LAST_REQUESTS_MS = 250;

/** Creates the browser that draws the application's windows. They all share one process. */
export function createBrowser({ executable, profileDir, ports, env = process.env }: BrowserOptions) {
  let running: Running | null = null;
  let expected: { word: string; resolve(tab: Tab): void } | null = null;
  let lastOpening: Promise<unknown> = Promise.resolve();

  /**
   * Opens a tab once all earlier ones have opened. If two browsers started at once, only one would stay, maybe the one
   * without our pipe.
   */
  function openTab(size: { width: number; height: number }): Promise<Tab> {
    const opening = lastOpening.then(() => openNow(size));
    lastOpening = opening.catch(() => undefined);
    return opening;
  }

  async function openNow(size: { width: number; height: number }): Promise<Tab> {
    // Otherwise the new window would close with a browser that is ending.
    if (running?.isEnding) await running.exited;
    const word = randomUUID();
    const opened = new Promise<Tab>((resolve) => {
      expected = { word, resolve };
    });
    const isRoot = process.getuid?.() === 0;
    const args = browserArguments({ ...size, profileDir, ports, isRoot, address: emptyPage(word) });
    try {
      if (running) startBeside(args);
      else running = start(args);
      const late = wait(START_LIMIT_MS, { unref: true });
      const tab = await Promise.race([opened, running.exited, late]);
      if (tab) return tab;
      throw cannotOpen();
    } finally {
      expected = null;
    }
  }

  /** Starts a second process, which passes the window to the running browser and ends. */
  function startBeside(args: string[]): void {
    spawn(executable, args, { stdio: "ignore", detached: true, env })
      .on("error", () => undefined)
      .unref();
  }

  function start(args: string[]): Running {
    const child = spawn(executable, ["--remote-debugging-pipe", ...args], {
      // Start the browser in its own process group, otherwise Ctrl-C in the terminal would end it before its page has
      // sent what the user typed.
      detached: true,
      stdio: ["ignore", "ignore", "ignore", "pipe", "pipe"],
      env,
    });
    const [, , , commands, answers] = child.stdio;
    if (!(commands instanceof Duplex && answers instanceof Duplex)) throw cannotOpen();
    const pipe = openBrowserPipe(commands, answers);
    const exited = whenEnded(child);
    const self: Running = { child, send: pipe.send, tabs: new Map(), exited, isEnding: false };
    void exited.then(() => {
      if (running === self) running = null;
      const isCrash = !self.isEnding && child.exitCode !== 0;
      for (const tab of self.tabs.values()) tab.end(isCrash ? "crashed" : "closed");
      self.tabs.clear();
    });
    pipe.listen((event) => take(self, event));
    const watched = { autoAttach: true, waitForDebuggerOnStart: true, flatten: true };
    void pipe
      .send("Target.setDiscoverTargets", { discover: true })
      .then(() => pipe.send("Target.setAutoAttach", { ...watched, filter: [{ type: "page" }] }))
      .catch(() => undefined);
    return self;
  }

  function take(self: Running, { method, params, session }: BrowserEvent): void {
    if (method === "Target.attachedToTarget" && isObject(params.targetInfo)) {
      const { targetId, url } = params.targetInfo;
      attach(self, String(params.sessionId), String(targetId), String(url));
    } else if (method === "Target.targetDestroyed") {
      const target = String(params.targetId);
      const tab = self.tabs.get(target);
      if (!tab) return;
      self.tabs.delete(target);
      const isLast = self.tabs.size === 0 && !expected;
      // Report the tab as closed only after its page has sent its last requests. That is certain once the browser has
      // ended.
      void (isLast ? leave(self) : wait(LAST_REQUESTS_MS)).then(() => tab.end("closed"));
    } else if (session) {
      for (const tab of self.tabs.values()) tab.emit({ method, params, session });
    }
  }

  function attach(self: Running, session: string, target: string, url: string): void {
    const send = (method: string, params?: BrowserAnswer) => self.send(method, params, session);
    if (!expected || !url.includes(expected.word)) {
      refuse(self, send, target);
      return;
    }
    const tab = createTab(target, session, send);
    self.tabs.set(target, tab);
    void send("Runtime.runIfWaitingForDebugger").catch(() => undefined);
    expected.resolve(tab);
  }

  /** Ends the browser after its last window has closed. */
  async function leave(self: Running): Promise<void> {
    self.isEnding = true;
    await Promise.race([self.exited, wait(END_GRACE_MS, { unref: true })]);
    await end(self);
  }

  async function end(self: Running | null = running): Promise<void> {
    if (!self) return;
    self.isEnding = true;
    void self.send("Browser.close").catch(() => undefined);
    await Promise.race([self.exited, wait(KILL_GRACE_MS, { unref: true })]);
    if (self.child.exitCode === null && self.child.signalCode === null) self.child.kill("SIGKILL");
    await self.exited;
  }

  function cannotOpen(): NoWindowError {
    return new NoWindowError(
      hasDisplay(env)
        ? `Plenara could not open its window: ${executable} did not start. PLENARA_BROWSER can name another browser.`
        : "Plenara could not open its window: there is no display.",
    );
  }

  return { openTab, end };
}

export type Browser = ReturnType<typeof createBrowser>;

/**
 * Closes a page that we didn't open, such as a new window that a page wants. The refused page must run before it is
 * closed, otherwise the page that wanted it would freeze. We hold its requests, so that it sends and shows nothing. All
 * steps are sent at once, because the browser doesn't answer the second one while the page's first request is held.
 */
function refuse(self: Running, send: Tab["send"], targetId: string): void {
  const steps = [
    send("Fetch.enable"),
    send("Runtime.runIfWaitingForDebugger"),
    self.send("Target.closeTarget", { targetId }),
  ];
  for (const step of steps) step.catch(() => undefined);
}

function createTab(target: string, session: string, send: Tab["send"]): OpenTab {
  const listeners: ((event: BrowserEvent) => void)[] = [];
  let isClosed = false;
  let end: OpenTab["end"] = () => undefined;
  const closed = new Promise<"closed" | "crashed">((resolve) => {
    end = (how) => {
      isClosed = true;
      resolve(how);
    };
  });
  return {
    target,
    send,
    closed,
    end,
    isClosed: () => isClosed,
    listen: (listener) => void listeners.push(listener),
    emit(event) {
      if (event.session !== session) return;
      for (const listener of listeners) listener(event);
    },
  };
}
