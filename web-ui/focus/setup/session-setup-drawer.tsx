import { type ReactNode, useEffect, useLayoutEffect, useRef, useState, useSyncExternalStore } from "react";
import { flushSync } from "react-dom";
import { Icon } from "../../kit/icon.js";
import { IconButton } from "../../kit/icon-button.js";
import { useLayer } from "../../kit/layer.js";
import { useNoticesAbove } from "../../kit/notices-above.js";
import { Notice } from "../../shell/cards/notice.js";
import { isEditableTarget } from "../../shell/shortcuts.js";
import { leaveTypedTexts } from "../session/setup-changes.js";
import { startAction } from "./not-running.js";
import { OpeningTexts } from "./opening-texts.js";
import { SessionSetupForm, type SetupTab } from "./session-setup-form.js";
import { StartButtons, type StartButtonsProps } from "./start-buttons.js";
import { savedTextOf } from "./typed-texts.js";

interface SessionSetupDrawerProps extends StartButtonsProps {
  running: boolean;
  onClose: () => void;
}

/**
 * The distance from the right edge that leaves the tools visible. If no panel is open, the rail has no width variable
 * and is 2.75rem wide.
 */
const BESIDE_TOOLS = "clamp(0px, 100% - 20rem, var(--focus-rail-width, 2.75rem))";

/** Covers the session's page, but not its tools if there is enough room. */
export function SessionSetupDrawer({ running, onClose, ...start }: SessionSetupDrawerProps) {
  const { session, canResume } = start;
  const { id } = session;
  const [tab, setTab] = useState<SetupTab>("general");
  const drawer = useRef<HTMLElement>(null);
  useLayer({ isOpen: true, element: drawer, onEscape: onClose, isPartOfScreen: true });
  useLayoutEffect(() => {
    // The drawer also opens by itself for a new session, and must not take the focus from a field or dialog.
    const focused = document.activeElement;
    const isBusyElsewhere = isEditableTarget(focused) || !!focused?.closest('[role="dialog"]');
    if (!isBusyElsewhere) drawer.current?.focus({ preventScroll: true });
  }, []);
  // If the agent is started from another window while the user is typing here, lock the form only when they leave the
  // field. Otherwise the rest of the sentence would be lost.
  const [isTyping, setTyping] = useState(false);
  const isLocked = running && !isTyping;
  useEffect(() => {
    if (isLocked) leaveTypedTexts(id);
  }, [isLocked, id]);
  const { text: folder } = savedTextOf(session, "workingProjectDir");
  const hasTypedFolder = useSyncExternalStore(folder.subscribe, () => !!folder.state.draft?.trim());
  const goToFolder = () => {
    // If the user has typed a folder, start right away. It is already being saved, because the click has moved the
    // focus out of its field.
    if (hasTypedFolder) return start.onSpawn("fresh");
    flushSync(() => setTab("general"));
    drawer.current?.querySelector<HTMLElement>('[data-tour="setup-workdir"] input')?.focus();
  };
  return (
    <aside
      ref={drawer}
      tabIndex={-1}
      aria-label="Session setup"
      style={{ right: BESIDE_TOOLS }}
      className="absolute inset-y-0 left-0 z-20 ml-auto flex max-w-[30rem] animate-appear flex-col border-l border-hairline-strong bg-surface-1 shadow-float outline-none"
    >
      <header className="flex h-11 shrink-0 items-center justify-between border-b border-hairline pr-1.5 pl-4">
        <h2 className="text-title">Session setup</h2>
        <IconButton label="Close" onClick={onClose}>
          <Icon name="close" />
        </IconButton>
      </header>
      {running && (
        <Notice>
          Claude is running. Setup changes take effect the next time it starts, so the form is locked until
          you end the session.
        </Notice>
      )}
      <fieldset
        disabled={isLocked}
        onFocus={({ target }) => setTyping(target.matches(":read-write"))}
        onBlur={() => setTyping(false)}
        className="flex min-h-0 min-w-0 flex-1 flex-col disabled:opacity-60 disabled:**:disabled:opacity-100"
      >
        <SessionSetupForm key={id} session={session} chosen={tab} onChoose={setTab} />
      </fieldset>
      {/* Repeat the start buttons here, because the drawer may cover the panel that also has them. */}
      {!running && startAction(session, canResume) !== "hidden" && (
        <StartBar>
          {session.runtime === "claude" && <OpeningTexts session={session} />}
          <StartButtons {...start} onChooseFolder={goToFolder} hasTypedFolder={hasTypedFolder} />
        </StartBar>
      )}
    </aside>
  );
}

function StartBar({ children }: { children: ReactNode }) {
  const bar = useRef<HTMLElement>(null);
  useNoticesAbove(bar);
  return (
    <footer
      ref={bar}
      className="flex shrink-0 flex-wrap items-center justify-end gap-2 border-t border-hairline px-4 py-2.5"
    >
      {children}
    </footer>
  );
}
