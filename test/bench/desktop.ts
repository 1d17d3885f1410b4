import { type ChildProcess, execFile, spawn } from "node:child_process";
import { once } from "node:events";
import { chmodSync, existsSync, readFileSync, writeFileSync } from "node:fs";
import { join, resolve } from "node:path";
import { setTimeout as sleep } from "node:timers/promises";
import { promisify } from "node:util";
import type { Browser, Page } from "playwright-core";
import { expect } from "vitest";
import { loadPlaywright } from "./browser.js";
import { type ProgramOptions, type RunningProgram, runProgram, startProgram } from "./program.js";
import { freePort, type Sandbox } from "./sandbox.js";

const run = promisify(execFile);

export const DESKTOP = resolve(import.meta.dirname, "../../dist/desktop.js");
const HANGS_MS = 2_000;
const WAIT = { timeout: 60_000 };

/** A virtual screen with a window manager, and functions that act like its user. */
export interface Screen {
  display: string;
  /** The titles of all windows, the oldest first. */
  windows(): Promise<string[]>;
  /** The title of the window that gets the keys. */
  activeWindow(): Promise<string>;
  press(...keys: string[]): Promise<void>;
  type(text: string): Promise<void>;
  /** As when the user clicks on the window's close button. */
  closeWindow(title: string): Promise<void>;
  minimize(title: string): Promise<void>;
  maximize(title: string): Promise<void>;
  /** Moves and resizes a window: left, top, width, height. It is no longer maximised then. */
  place(title: string, bounds: readonly [number, number, number, number]): Promise<void>;
  movePointer(left: number, top: number): Promise<void>;
  /** The name by which the window system recognises the program. */
  classOf(title: string): Promise<string>;
  /** The id of the process that owns the window. */
  processOf(title: string): Promise<number>;
}

export async function openScreen(sandbox: Sandbox, size = "1600x1000"): Promise<Screen> {
  // By default, Xvfb restarts when its last client disconnects. That could interrupt a window manager that is just
  // connecting.
  const options = ["-displayfd", "3", "-screen", "0", `${size}x24`, "-nolisten", "tcp", "-noreset"];
  const server = spawn("Xvfb", options, { env: sandbox.env, stdio: ["ignore", "ignore", "ignore", "pipe"] });
  const [number] = await once(server.stdio[3] ?? server, "data");
  const display = `:${String(number).trim()}`;
  const env = { ...sandbox.env, DISPLAY: display };
  const startManager = () => spawn("openbox", [], { env, stdio: "ignore" });
  let manager = startManager();
  sandbox.onClose(async () => {
    await endChild(manager);
    await endChild(server);
  });
  const tool = async (command: string, ...args: string[]) =>
    (await run(command, args, { env })).stdout.trim();
  const windows = async () => {
    const lines = (await tool("wmctrl", "-l").catch(() => "")).split("\n").filter(Boolean);
    return lines.map((line) => line.split(/\s+/).slice(3).join(" "));
  };
  // Also restarts the window manager if it has ended. Without one, there is no list of windows, and the first window
  // would appear anywhere.
  const managerName = () => {
    if (manager.exitCode !== null) manager = startManager();
    return tool("wmctrl", "-m").catch(() => "");
  };
  await expect.poll(managerName, WAIT).toContain("Openbox");
  return {
    display,
    windows,
    activeWindow: () => tool("xdotool", "getactivewindow", "getwindowname").catch(() => ""),
    press: async (...keys) => void (await tool("xdotool", "key", "--delay", "60", ...keys)),
    type: async (text) => void (await tool("xdotool", "type", "--delay", "20", text)),
    async closeWindow(title) {
      // Wait for the title, because the window opens before it has one.
      await expect.poll(windows, WAIT).toContain(title);
      await tool("wmctrl", "-F", "-c", title);
    },
    processOf: async (title) =>
      Number(await tool("xdotool", "search", "--name", `^${title}$`, "getwindowpid")),
    async minimize(title) {
      await tool("xdotool", "search", "--name", `^${title}$`, "windowminimize", "--sync");
    },
    async maximize(title) {
      await tool("wmctrl", "-F", "-r", title, "-b", "add,maximized_vert,maximized_horz");
    },
    async place(title, bounds) {
      await tool("wmctrl", "-F", "-r", title, "-b", "remove,maximized_vert,maximized_horz");
      await tool("wmctrl", "-F", "-r", title, "-e", `0,${bounds}`);
    },
    movePointer: async (left, top) => void (await tool("xdotool", "mousemove", String(left), String(top))),
    async classOf(title) {
      const line = (await tool("wmctrl", "-lx")).split("\n").find((line) => line.endsWith(` ${title}`));
      return line?.split(/\s+/)[2] ?? "";
    },
  };
}

async function endChild(child: ChildProcess): Promise<void> {
  if (child.exitCode !== null || child.signalCode !== null) return;
  // Don't use SIGKILL: Xvfb would leave its socket behind, and the next window manager would try to connect to that.
  child.kill("SIGTERM");
  await once(child, "exit");
}

export interface Desktop extends RunningProgram {
  port: number;
  /** Returns the page of the window with this title. */
  page(title: string | RegExp): Promise<Page>;
  log(): string;
}

interface DesktopOptions extends ProgramOptions {
  port?: number;
}

/** Starts the desktop application on a screen. Tests can also control its windows as pages. */
export async function startDesktop(
  sandbox: Sandbox,
  screen: Pick<Screen, "display">,
  options: DesktopOptions = {},
): Promise<Desktop> {
  const port = options.port ?? (await freePort());
  await runProgram(sandbox, ["config", "set", "port", String(port)]);
  const browser = join(sandbox.root, "browser.sh");
  writeFileSync(browser, '#!/bin/sh\nexec chromium --remote-debugging-port=0 --disable-gpu "$@"\n');
  chmodSync(browser, 0o755);
  const env = { DISPLAY: screen.display, PLENARA_BROWSER: browser, ...options.env };
  const program = startProgram(sandbox, [], { program: DESKTOP, ...options, env });
  let connected: { address: string; browser: Browser } | null = null;

  async function connect(): Promise<Browser> {
    const file = join(sandbox.dataDir, "desktop-browser", "DevToolsActivePort");
    const [devPort = "", path = ""] = readFileSync(file, "utf8").split("\n");
    const address = `ws://127.0.0.1:${devPort}${path}`;
    if (connected?.address === address && connected.browser.isConnected()) return connected.browser;
    const { chromium } = await loadPlaywright();
    connected = { address, browser: await chromium.connectOverCDP(address, { timeout: 5_000 }) };
    return connected.browser;
  }

  async function find(title: string | RegExp): Promise<Page | undefined> {
    try {
      for (const page of (await connect()).contexts().flatMap((context) => context.pages())) {
        const name = await Promise.race([page.title(), sleep(HANGS_MS)]);
        // A page that was just being created when we connected may never respond over this connection. So connect
        // again.
        if (name === undefined) connected = null;
        else if (typeof title === "string" ? name === title : title.test(name)) return page;
      }
    } catch {
      // The browser is still starting, or has just ended.
    }
    return undefined;
  }

  const log = () => {
    const path = join(sandbox.dataDir, "desktop.log");
    return existsSync(path) ? readFileSync(path, "utf8") : "";
  };

  return {
    ...program,
    port,
    log,
    async page(title) {
      const deadline = Date.now() + WAIT.timeout;
      for (;;) {
        const page = await find(title);
        if (page) return page;
        if (Date.now() > deadline) {
          const output = `${log()}\n${program.stdout()}${program.stderr()}`;
          throw new Error(`No window has the title ${title}. The application said:\n${output}`);
        }
        await sleep(50);
      }
    },
  };
}
