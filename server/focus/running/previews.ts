/*
 * Finds the web pages served by a session's programs. It collects the root processes of the live
 * shells and the agent, extends them to their process trees, and matches these with the system's
 * list of listening ports. Each matching port is then probed over HTTP, and those that answer are
 * returned. Probe results are kept in one map for all sessions, so that repeated listings don't
 * request every page again.
 */
import { processTree } from "../../agents/terminal/process-tree.js";
import type { TerminalManager } from "../../agents/terminal/terminal-manager.js";
import { tmuxProcessIds, tmuxSocket } from "../../agents/terminal/tmux.js";
import { isFresh } from "../../lib/fresh.js";
import { log } from "../../lib/log.js";
import { once } from "../../lib/once.js";
import { runProcess } from "../../lib/process/run-process.js";
import { focusShellTerminalId, focusTerminalId } from "../manager/terminal-ids.js";
import { addressesOf, type Listener, parseLsof, parseSs } from "./listeners.js";
import { type Page, probePageTitle } from "./page-title.js";
import { liveShells } from "./shells.js";

/** A web page that one of the session's programs serves on this computer. */
export interface PreviewPort {
  port: number;
  url: string;
  title: string | null;
}

const LIST_LIMITS = { timeoutMs: 3_000, maxBytes: 4 * 1024 * 1024 };
const PROBE_AGAIN_AFTER_MS = 15_000;

/**
 * The page that each listener serves; null if it serves none. Once a page was found, it isn't requested again while the
 * process listens.
 */
const probes = new Map<string, { at: number; page: Promise<Page | null> }>();

const logUnavailable = once(() => log("focus", "previews are not available on Windows"));

/** Lists the pages that a session's agent and shells serve, sorted by port. */
export async function listPreviews(
  terminals: Pick<TerminalManager, "isAlive" | "getPid">,
  sessionId: string,
): Promise<PreviewPort[]> {
  const terminalIds = liveShells(terminals, sessionId).map((n) => focusShellTerminalId(sessionId, n));
  const roots = terminalIds.map((id) => terminals.getPid(id));
  const agent = focusTerminalId(sessionId);
  if (terminals.isAlive(agent)) {
    // Programs inside tmux descend from its server, not from the client in the terminal, so the
    // terminal's process alone would miss them. It serves as the root if tmux reports no
    // processes.
    const inTmux = await tmuxProcessIds(tmuxSocket(agent));
    roots.push(...(inTmux.length > 0 ? inTmux : [terminals.getPid(agent)]));
  }
  return listSessionPreviews(roots.filter((pid) => pid !== undefined));
}

/** Lists the pages that these processes or their child processes serve. */
export async function listSessionPreviews(roots: readonly number[]): Promise<PreviewPort[]> {
  if (process.platform === "win32") logUnavailable();
  if (roots.length === 0 || !["linux", "darwin"].includes(process.platform)) return [];
  const [tree, all] = await Promise.all([processTree(roots), listListeners()]);
  const pids = new Set(tree.map(({ pid }) => pid));
  const byPort = new Map<number, Listener>();
  // Several processes can share a port, or one can listen on both IPv4 and IPv6. The first
  // listener stands for the port.
  for (const listener of all) {
    if (pids.has(listener.pid) && !byPort.has(listener.port)) byPort.set(listener.port, listener);
  }
  // Uses the listeners of the whole computer, not just this session's, because otherwise listing
  // one session would drop the probes of the others.
  forgetAllBut(new Set(all.map(keyOf)));
  const found = await Promise.all(
    [...byPort.values()].map(async (listener) => {
      // A server that answers with something other than HTML is listed too, with a null title.
      // Null here means that no HTTP answer came.
      const page = await probe(listener);
      return page ? [{ port: listener.port, url: addressesOf(listener).display, title: page.title }] : [];
    }),
  );
  return found.flat().sort((a, b) => a.port - b.port);
}

async function listListeners(): Promise<Listener[]> {
  if (process.platform === "linux") return parseSs((await runProcess("ss", ["-ltnpH"], LIST_LIMITS)).stdout);
  // Numeric output is required, because the parser drops addresses whose port isn't a number.
  const words = ["-nP", "-iTCP", "-sTCP:LISTEN", "-Fpn"];
  return parseLsof((await runProcess("lsof", words, LIST_LIMITS)).stdout);
}

const keyOf = ({ pid, port }: Listener) => `${pid}:${port}`;

function forgetAllBut(listening: ReadonlySet<string>): void {
  for (const key of probes.keys()) if (!listening.has(key)) probes.delete(key);
}

async function probe(listener: Listener): Promise<Page | null> {
  const key = keyOf(listener);
  const known = probes.get(key);
  // Waits for a probe that is still running, so that overlapping listings share its request. A
  // null result is reused for 15 seconds and then probed again, because the server may still have
  // been starting.
  const page = await known?.page;
  if (known && (page || isFresh(known.at, PROBE_AGAIN_AFTER_MS))) return page ?? null;
  const next = { at: Date.now(), page: probePageTitle(addressesOf(listener).probe) };
  probes.set(key, next);
  return next.page;
}
