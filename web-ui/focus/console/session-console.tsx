/*
 * Draws a session's console: a strip of tabs above two panes, one for the agent and its side
 * chats, the other for the shells. The parent owns the active target, the split and its ratio, so
 * a click only reports a change and the next props move the view. The shells' tabs and terminals
 * come from the `SessionShells` store, which the console opens on mount and informs when the agent
 * stops. Switching between targets hides panes with a class instead of unmounting them, so they
 * keep what they hold.
 */
import { type ReactNode, useEffect, useRef, useState } from "react";
import { type FocusSession, MAX_CHILDREN } from "../../../common/records/focus-session.js";
import { Button } from "../../kit/button.js";
import { classNames } from "../../kit/class-names.js";
import { Icon } from "../../kit/icon.js";
import { IconButton } from "../../kit/icon-button.js";
import { StatusDot } from "../../kit/status-dot.js";
import { TabStrip } from "../../kit/tab-strip.js";
import { useKeptState } from "../../shell/kept-state.js";
import { focusTerminalSoon } from "../../shell/terminal/terminal-focus.js";
import { focusAgentId } from "../../shell/terminal/terminal-id.js";
import { TerminalTab } from "../../shell/terminal/terminal-tab.js";
import { FocusKeeper } from "../model/focus-keeper.js";
import type { FocusLayout } from "../model/layout.js";
import { useChosenInSight } from "../model/use-chosen-in-sight.js";
import { ChildChat, LocalChat } from "./chats/chats.js";
import { ChildTab } from "./chats/child-tab.js";
import { SpawnChildDialog } from "./chats/spawn-child-dialog.js";
import { ConsoleTab } from "./console-tab.js";
import type { SessionShells } from "./session-shells.js";
import { ShellPane } from "./shell-pane.js";
import { ShellTabs } from "./shell-tabs.js";
import { SplitPane } from "./split-pane.js";

/** What the console shows: the agent, its shells, or a side chat by its id. */
export type ConsoleTarget = "main" | "__shell__" | (string & {});

export interface SessionConsoleProps {
  session: FocusSession;
  shells: SessionShells;
  running: boolean;
  active: ConsoleTarget;
  onChange: (target: ConsoleTarget) => void;
  /** Shown instead of the agent while it isn't running. */
  notRunning: ReactNode;
  /**
   * The console turns this around for its own panes: with "side" the agent is above the shell,
   * otherwise they are next to each other.
   */
  orientation: FocusLayout["orientation"];
  /** Whether the agent and a shell are both visible. */
  split: boolean;
  /**
   * The agent's share of the space while both panes are visible. For example, 0.6 leaves 0.4 for
   * the shell.
   */
  splitRatio: number;
  onSplit: (isSplit: boolean) => void;
  /**
   * Called once when a drag ends, not during it, and for each arrow key that resizes the panes.
   */
  onSplitRatio: (ratio: number) => void;
  onMinimize: () => void;
}

/** The session's agent, its side chats and its shells. */
export function SessionConsole(props: SessionConsoleProps) {
  const { session, running, active, onChange, split, shells } = props;
  const { id, children } = session;
  // `open` returns the function that stops its retries, and that becomes the effect's cleanup. It
  // runs on unmount and before another `shells` object is opened.
  useEffect(() => shells.open(), [shells]);
  const wasRunning = useRef(running);
  useEffect(() => {
    // Only a change from running to stopped counts. The ref starts with the current value, so a
    // console that mounts on a stopped session doesn't call `agentEnded`.
    if (wasRunning.current && !running) shells.agentEnded();
    wasRunning.current = running;
  }, [shells, running]);

  const strip = useRef<HTMLDivElement>(null);
  // The key joins both selections, because choosing another shell changes `selected` while
  // `active` can stay the same. For example, "__shell__ 1" becomes "__shell__ 2".
  useChosenInSight(strip, `${active} ${useKeptState(shells, ({ selected }) => selected)}`);
  const canAddChild = running && children.length < MAX_CHILDREN;

  // In a split, a shell is visible whatever `active` says. `ShellPane` calls `ensure` only while
  // this is true, so a console that shows just the agent doesn't start a shell by itself.
  const isShellShown = split || active === "__shell__";
  const main = <MainPane {...props} />;
  const shellPane = <ShellPane shells={shells} isShown={isShellShown} />;
  return (
    <section aria-label="Console" className="flex min-h-0 min-w-0 flex-1 flex-col bg-surface-1">
      <FocusKeeper
        data-help="focus#console"
        className="@container flex min-h-9 shrink-0 items-center gap-0.5 border-b border-hairline px-1"
      >
        {/* Only scrolls when all tabs have shrunk to their minimum width. */}
        <TabStrip ref={strip} className="fade-end min-w-0 flex-1 items-center gap-0.5">
          <ConsoleTab
            active={!isChild(active, children) && (split || active !== "__shell__")}
            onClick={() => {
              // The agent's pane may still be hidden here, and a hidden element can't take the
              // focus, so the change is requested first.
              onChange("main");
              focusTerminalSoon(focusAgentId(id));
            }}
          >
            {running && <StatusDot tone="running" />}
            Main
          </ConsoleTab>
          {/* The side chats shrink first, because users would not search for a shell beyond the end of the strip. */}
          <TabStrip
            className={classNames(
              "fade-end shrink-[100] items-center gap-0.5",
              canAddChild || children.length > 0 ? "min-w-16" : "min-w-0",
            )}
          >
            {children.map((child, index) => (
              <ChildTab
                key={child.id}
                session={session}
                child={child}
                index={index}
                active={child.id === active}
                onSelect={() => onChange(child.id)}
                onRemoved={() => child.id === active && onChange("main")}
              />
            ))}
            {canAddChild && <AddChild session={session} onAdded={onChange} />}
          </TabStrip>
          <span aria-hidden="true" className="mx-1 h-4 shrink-0 border-l border-hairline-strong" />
          <ShellTabs shells={shells} isShown={isShellShown} onShow={() => !split && onChange("__shell__")} />
        </TabStrip>
        <Button
          type="button"
          variant="ghost"
          size="sm"
          aria-pressed={split}
          title={split ? "Show one at a time" : "Show Claude and the Shell together"}
          onClick={() => {
            // During a split, the shell tabs don't report "__shell__", so `active` keeps naming
            // the agent or a side chat. Ending the split then minimizes the shell and shows that
            // chat alone.
            if (!split && active === "__shell__") onChange("main");
            props.onSplit(!split);
          }}
        >
          <Icon name="columns" />
          <span className="sr-only @min-[20rem]:not-sr-only">Split</span>
        </Button>
        <IconButton label="Minimize the console" size="sm" onClick={props.onMinimize}>
          <Icon name="minimize" />
        </IconButton>
      </FocusKeeper>
      <SplitPane
        orientation={props.orientation === "side" ? "stacked" : "side"}
        ratio={props.splitRatio}
        onRatio={props.onSplitRatio}
        first={main}
        second={shellPane}
        minimized={split ? "none" : active === "__shell__" ? "first" : "second"}
      />
    </section>
  );
}

/**
 * Checks the current list, so the id of a side chat that is gone doesn't count. `MainPane` then
 * falls back to the agent, and the "Main" tab is the active one.
 */
function isChild(target: ConsoleTarget, children: FocusSession["children"]): boolean {
  return children.some(({ id }) => id === target);
}

/** The agent and the side chats. Only one of them is visible. */
function MainPane({ session, running, active, notRunning, split }: SessionConsoleProps) {
  const { id, runtime, children } = session;
  // "__shell__" becomes "main" too, so that a split always has a chat beside the shell.
  const shown = isChild(active, children) ? active : "main";
  // While the shell covers this pane, `shown` still names a chat. The chats need this second
  // condition to know that they aren't visible.
  const isPaneShown = split || active !== "__shell__";
  return (
    <>
      <div className={classNames("min-h-0 min-w-0 flex-1 flex-col", shown === "main" ? "flex" : "hidden")}>
        {!running && notRunning}
        {running && runtime === "local" && (
          <LocalChat sessionId={id} isShown={shown === "main" && isPaneShown} />
        )}
        {running && runtime === "claude" && <AgentTerminal sessionId={id} />}
      </div>
      {children.map((child) => (
        <div
          key={child.id}
          className={classNames("min-h-0 min-w-0 flex-1 flex-col", shown === child.id ? "flex" : "hidden")}
        >
          <ChildChat sessionId={id} childId={child.id} isShown={shown === child.id && isPaneShown} />
        </div>
      ))}
    </>
  );
}

function AgentTerminal({ sessionId }: { sessionId: string }) {
  // Don't take the focus from a shell that the user is typing into, because the agent may have been started in another
  // window.
  const [takesFocus] = useState(() => !document.activeElement?.closest("[data-terminal-id]"));
  // The state's initializer runs once per mount, so the decision stays the same for this terminal
  // even if the focus moves later.
  return <TerminalTab taskId={focusAgentId(sessionId)} takesFocus={takesFocus} />;
}

interface AddChildProps {
  session: FocusSession;
  /**
   * Gets the id of the new side chat, which the console passes to `onChange` so that the chat is
   * selected at once.
   */
  onAdded: (childId: string) => void;
}

function AddChild({ session, onAdded }: AddChildProps) {
  const [isOpen, setOpen] = useState(false);
  return (
    <>
      <Button type="button" variant="ghost" size="sm" onClick={() => setOpen(true)}>
        + child
      </Button>
      {isOpen && (
        <SpawnChildDialog
          session={session}
          onClose={() => setOpen(false)}
          onAdded={(childId) => {
            setOpen(false);
            onAdded(childId);
          }}
        />
      )}
    </>
  );
}
