import { listed } from "../../../common/listed.js";
import { confirmDialog } from "../../kit/dialog-queue.js";
import { errorSentence } from "../../kit/error-sentence.js";
import { server } from "../../kit/rpc.js";
import { KeptState } from "../../shell/kept-state.js";
import { focusTerminalSoon } from "../../shell/terminal/terminal-focus.js";
import {
  MAX_SHELL_NAME,
  nextShellNumber,
  readShellNames,
  type ShellNames,
  writeShellNames,
} from "./shell-names.js";

export interface ShellsState {
  /**
   * Whether the server has reported the running shells. Until then, no shell may be started, because the reported
   * shells replace the tabs, and the new shell could lose its own.
   */
  isKnown: boolean;
  /** The numbers of the shells that have a tab, in the order of the tabs. */
  tabs: readonly number[];
  selected: number;
  /** The terminals of the shells that were started, by number. */
  terminals: Readonly<Record<number, string>>;
  /** Why shells could not be started, by number. */
  failures: Readonly<Record<number, string>>;
  starting: number | null;
  /** The shell that the user selected last, which gets the focus. Null if there is none. */
  wanted: number | null;
  names: ShellNames;
}

const RETRY_MS = 2_000;
const LONE_SHELL = [1];

/** The shells next to a session's agent, for as long as its console is open. */
export class SessionShells extends KeptState<ShellsState> {
  private retry: ReturnType<typeof setTimeout> | undefined;

  constructor(private readonly sessionId: string) {
    super({
      isKnown: false,
      tabs: LONE_SHELL,
      selected: 1,
      terminals: {},
      failures: {},
      starting: null,
      wanted: null,
      names: readShellNames(sessionId),
    });
  }

  /**
   * Asks the server which shells are still running after a reload, and restores their tabs. Returns the function that
   * stops asking.
   */
  readonly open = (): (() => void) => {
    void this.askLive((live) => {
      const [first] = live;
      if (first !== undefined && !this.get().isKnown) this.change({ tabs: live, selected: first });
    });
    return () => clearTimeout(this.retry);
  };

  /** Removes the tabs of shells that ended with the agent. Shells keep running unless the user ended the session. */
  agentEnded(): void {
    void this.askLive((live) => {
      const { tabs, selected, terminals, names } = this.get();
      const left = tabs.filter((n) => live.includes(n));
      const kept = left.length > 0 ? left : LONE_SHELL;
      this.change({
        tabs: kept,
        selected: kept.includes(selected) ? selected : (kept[0] ?? 1),
        terminals: only(terminals, left),
      });
      this.keepNames(only(names, kept));
    });
  }

  /**
   * Starts the selected shell if it isn't running. If an earlier start has failed, waits until the user selects the
   * shell again.
   */
  readonly ensure = (): void => {
    const { isKnown, selected, terminals, failures, starting } = this.get();
    if (isKnown && starting === null && !terminals[selected] && !failures[selected])
      void this.start(selected);
  };

  /** Starts a shell if it isn't running. Does nothing while another shell is starting. */
  async start(n: number): Promise<void> {
    if (this.get().starting !== null) return;
    this.change({ starting: n });
    try {
      const { shellId } = await server.focus.spawnShell.mutate({ sessionId: this.sessionId, n });
      const { tabs, terminals, failures } = this.get();
      // If the user has closed the tab in the meantime, end the shell, because nobody would see it.
      if (!tabs.includes(n))
        void server.focus.closeShell.mutate({ sessionId: this.sessionId, n }).catch(() => {});
      else this.change({ terminals: { ...terminals, [n]: shellId }, failures: without(failures, n) });
    } catch (error) {
      this.change({ failures: { ...this.get().failures, [n]: errorSentence(error) } });
    } finally {
      this.change({ starting: null });
    }
  }

  select(n: number): void {
    const { failures, terminals } = this.get();
    this.change({ selected: n, wanted: n, failures: without(failures, n) });
    const terminal = terminals[n];
    if (!terminal) return;
    focusTerminalSoon(terminal);
    void this.start(n);
  }

  add(): void {
    const { tabs } = this.get();
    const n = nextShellNumber(tabs);
    if (n === null) return;
    this.change({ tabs: [...tabs, n] });
    this.select(n);
  }

  close(n: number): void {
    const { tabs, selected, terminals, names } = this.get();
    void server.focus.closeShell.mutate({ sessionId: this.sessionId, n }).catch(() => {});
    const left = tabs.filter((other) => other !== n);
    const next = left[tabs.indexOf(n)] ?? left.at(-1) ?? 1;
    const shown = n === selected ? next : selected;
    this.change({ tabs: left, selected: shown, wanted: shown, terminals: without(terminals, n) });
    // Move the focus to the shell that is visible now.
    const terminal = terminals[shown];
    if (terminal) focusTerminalSoon(terminal);
    this.keepNames(without(names, n));
  }

  rename(n: number, text: string): void {
    const name = text.trim().slice(0, MAX_SHELL_NAME);
    const { names } = this.get();
    this.keepNames(name ? { ...names, [n]: name } : without(names, n));
  }

  /**
   * If programs are running in the session's shells, asks the user whether to end them. Unlike Claude's conversation,
   * they can't be resumed.
   */
  async confirmEnd(): Promise<boolean> {
    const { sessionId } = this;
    // If the server can't say whether programs are running, don't ask the user.
    const busy = await server.focus.busyShells.query({ sessionId }).catch(() => []);
    if (busy.length === 0) return true;
    const where = listed(
      busy.map((n) => shellLabel(this.get(), n)).map((name) => (name === "Shell" ? "the Shell" : name)),
    );
    const question =
      busy.length === 1
        ? `A program still runs in ${where}. End it?`
        : `Programs still run in ${where}. End them?`;
    return confirmDialog(question, { title: "End session", confirmLabel: "End session", danger: true });
  }

  private keepNames(names: ShellNames): void {
    this.change({ names });
    writeShellNames(this.sessionId, names);
  }

  /** Asks the server which shells are running, and repeats that until there is a response. */
  private async askLive(use: (live: number[]) => void): Promise<void> {
    clearTimeout(this.retry);
    try {
      use(await server.focus.liveShells.query({ sessionId: this.sessionId }));
      this.change({ isKnown: true });
    } catch {
      this.retry = setTimeout(() => void this.askLive(use), RETRY_MS);
    }
  }
}

function without<Value>(values: Readonly<Record<number, Value>>, n: number): Record<number, Value> {
  const { [n]: _, ...others } = values;
  return others;
}

function only<Value>(
  values: Readonly<Record<number, Value>>,
  numbers: readonly number[],
): Record<number, Value> {
  return Object.fromEntries(Object.entries(values).filter(([n]) => numbers.includes(Number(n))));
}

/** Returns the label of a shell's tab. If there is only the first shell, it needs no number. */
export function shellLabel({ tabs, names }: Pick<ShellsState, "tabs" | "names">, n: number): string {
  return names[n] ?? (tabs.length === 1 && n === 1 ? "Shell" : `Shell ${n}`);
}
