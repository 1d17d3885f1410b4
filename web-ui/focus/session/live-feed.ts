import { useEffect } from "react";
import type { FocusLiveEvent, FocusTurnState } from "../../../common/focus/live-events.js";
import { errorSentence } from "../../kit/error-sentence.js";
import { server } from "../../kit/rpc.js";
import { showToast } from "../../kit/toast-store.js";
import { KeptState, useKeptState } from "../../shell/kept-state.js";
import { refusalCode } from "../../shell/refusal.js";

export interface LiveState {
  turn: FocusTurnState;
  /** Whether the agent is working in the folder. */
  locked: boolean;
  /** The files that the agent is working on, relative to the folder. */
  paths: ReadonlySet<string>;
}

/**
 * How long to wait before subscribing again after the server has refused the feed, for example because the folder is
 * missing. An interrupted connection is restored without this.
 */
const RETRY_MS = 5_000;
const AT_REST: LiveState = { turn: "none", locked: false, paths: new Set() };

/** The events that the server sends for one session. All listeners share one subscription. */
class LiveFeed extends KeptState<LiveState> {
  private readonly hearers = new Set<(event: FocusLiveEvent) => void>();
  private subscription: { unsubscribe(): void } | null = null;
  private count = 0;
  private retry: ReturnType<typeof setTimeout> | undefined;
  private folder: string | null = null;
  private isFailureTold = false;
  private isWatchTold = false;

  constructor(private readonly sessionId: string) {
    super(AT_REST);
  }

  listen(hearer: (event: FocusLiveEvent) => void): () => void {
    this.hearers.add(hearer);
    if (this.hearers.size === 1) this.start();
    return () => {
      this.hearers.delete(hearer);
      if (this.hearers.size === 0) this.stop();
    };
  }

  /**
   * Subscribes again if the session has another folder, because a subscription keeps the folder with which it started.
   */
  follow(folder: string): void {
    const isNew = this.folder !== null && this.folder !== folder;
    this.folder = folder;
    if (!isNew || this.hearers.size === 0) return;
    this.stop();
    this.isWatchTold = false;
    this.start();
  }

  private start(): void {
    this.count += 1;
    const { sessionId, count } = this;
    // Ignore events that arrive after their subscription was cancelled.
    const isCurrent = () => count === this.count;
    this.subscription = server.focus.events.subscribe(
      { sessionId },
      {
        onData: (event) => isCurrent() && this.take(event),
        onError: (error) => isCurrent() && this.fail(error),
      },
    );
  }

  private stop(): void {
    clearTimeout(this.retry);
    this.count += 1;
    this.subscription?.unsubscribe();
  }

  private fail(error: unknown): void {
    console.warn("Plenara: Focus live feed error", error);
    // Don't report a missing folder, because the list of files already does.
    if (!this.isFailureTold && refusalCode(error) !== "NOT_FOUND") {
      this.isFailureTold = true;
      showToast(`The live view stopped (${errorSentence(error)}); it reconnects on its own.`, "error");
    }
    this.stop();
    this.retry = setTimeout(() => this.start(), RETRY_MS);
  }

  private take(event: FocusLiveEvent): void {
    switch (event.kind) {
      case "hello":
      case "resync":
        if (event.kind === "hello") this.isFailureTold = false;
        this.change({ turn: event.turn, locked: event.locked, paths: new Set(event.paths) });
        break;
      case "lock":
        this.change({ locked: event.locked, paths: new Set(event.paths) });
        break;
      case "turn":
        this.change({ turn: this.hasEnded(event) ? "none" : event.state });
        break;
      case "watch":
        this.tellWatch(event.mode, event.reason);
        break;
    }
    for (const hear of this.hearers) hear(event);
  }

  /**
   * Whether the agent has ended. The server then reports it as idle with the turn number 0. An agent before its first
   * turn has that number too, but it can't have been working.
   */
  private hasEnded({ state, turnId }: Extract<FocusLiveEvent, { kind: "turn" }>): boolean {
    return state === "idle" && turnId === 0 && this.get().turn === "working";
  }

  private tellWatch(mode: "ok" | "polling" | "off", reason = "the folder is not watched."): void {
    if (mode === "ok" || this.isWatchTold) return;
    this.isWatchTold = true;
    showToast(
      mode === "off"
        ? `Changes on disk are not shown live here: ${reason}`
        : "This folder has more files than the system lets Focus watch, so changes show within a few seconds instead. " +
            "Raising fs.inotify.max_user_watches fixes it.",
      "info",
    );
  }
}

/** The feed of each session, by its id. Kept until the page is reloaded. */
const feeds = new Map<string, LiveFeed>();

function feedOf(sessionId: string): LiveFeed {
  const known = feeds.get(sessionId) ?? new LiveFeed(sessionId);
  feeds.set(sessionId, known);
  return known;
}

export function useLiveState(sessionId: string): LiveState {
  const feed = feedOf(sessionId);
  useEffect(() => feed.listen(() => {}), [feed]);
  return useKeptState(feed, (state) => state);
}

/** Calls the listener for each event. Returns the function that ends this. */
export function onLiveEvent(sessionId: string, listener: (event: FocusLiveEvent) => void): () => void {
  return feedOf(sessionId).listen(listener);
}

/** Tells the session's feed which folder the page shows, because the feed must subscribe again for another folder. */
export function useLiveFolder(sessionId: string, folder: string): void {
  useEffect(() => feedOf(sessionId).follow(folder), [sessionId, folder]);
}
