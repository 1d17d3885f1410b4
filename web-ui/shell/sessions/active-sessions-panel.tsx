/*
 * Renders a strip with a count line at the bottom and, while the panel is open, a resizable list
 * of session rows above it. Whether it is open and how high it is come from the stores in
 * `panel-choices.ts`, so the header's close button and the count line both just write to
 * `isPanelOpen`, and the component keeps no copy. The count line gets the same list that decides
 * whether anything is shown, which already lacks the sessions that the user has hidden.
 */
import { useId } from "react";
import { counted } from "../../kit/counted.js";
import { Icon } from "../../kit/icon.js";
import { IconButton } from "../../kit/icon-button.js";
import { StatusDot } from "../../kit/status-dot.js";
import { ResizeStrip } from "../resize-strip.js";
import { ActiveSessionRows, type ActiveSessionRowsProps } from "./active-session-rows.js";
import { useActiveSessions } from "./active-sessions.js";
import { isPanelOpen, panelHeight } from "./panel-choices.js";
import type { ActiveSession } from "./session-snapshot.js";

/**
 * Limits only the tooltip of the count line. With 7 sessions, the tooltip names the first 5, but
 * the line still counts 7.
 */
const MAX_LISTED = 5;

/** Shows the active sessions of all projects below the sidebar's list. Shows nothing if there are none. */
export function ActiveSessionsPanel(props: ActiveSessionRowsProps) {
  const { sessions } = useActiveSessions();
  const isOpen = isPanelOpen.use();
  const height = panelHeight.use();
  const panelId = useId();
  // Must stay below the hooks. The list can become empty or fill up between two polls, and React
  // needs the same hooks on each render.
  if (sessions.length === 0) return null;
  return (
    <div data-help="sidebar#sessions" className="flex shrink-0 flex-col border-t border-hairline">
      {isOpen && (
        <section
          id={panelId}
          aria-label="Active Sessions"
          style={{ height, maxHeight: "70vh" }}
          className="relative flex flex-col"
        >
          <ResizeStrip
            edge="top"
            label="Drag to resize active sessions panel"
            size={height}
            min={panelHeight.min}
            max={panelHeight.max}
            onGrow={(pixels) => panelHeight.set(height + pixels)}
          />
          <header className="flex shrink-0 items-center justify-between pt-1.5 pr-2 pb-1 pl-4">
            <h3 className="text-label font-medium text-muted">Active Sessions</h3>
            <IconButton label="Collapse active sessions" size="xs" onClick={() => isPanelOpen.set(false)}>
              <Icon name="close" />
            </IconButton>
          </header>
          <div className="min-h-0 flex-1 overflow-y-auto">
            <ActiveSessionRows {...props} />
          </div>
        </section>
      )}
      <CountLine sessions={sessions} isOpen={isOpen} panelId={panelId} />
    </div>
  );
}

interface CountLineProps {
  sessions: readonly ActiveSession[];
  isOpen: boolean;
  /**
   * The id of the section. `aria-controls` gets it only while the panel is open, because the
   * section isn't rendered otherwise.
   */
  panelId: string;
}

function CountLine({ sessions, isOpen, panelId }: CountLineProps) {
  const count = sessions.length;
  // With 4 sessions of which 1 needs input, the line adds "· 1 needs input", and the dot turns to
  // "blocked" and stops pulsing.
  const waiting = sessions.filter(({ needsInput }) => needsInput).length;
  const listed = sessions
    .slice(0, MAX_LISTED)
    .map(({ taskTitle, projectName }) => `${taskTitle} — ${projectName}`);
  return (
    <button
      type="button"
      aria-expanded={isOpen}
      aria-controls={isOpen ? panelId : undefined}
      title={listed.join("\n")}
      onClick={() => isPanelOpen.set(!isOpen)}
      className="focus-inset flex min-h-8 w-full items-center gap-2 border-t border-hairline pr-3 pl-4 text-left text-label text-muted transition-colors first:border-t-0 hover:bg-surface-2 hover:text-ink"
    >
      <StatusDot tone={waiting > 0 ? "blocked" : "running"} pulse={waiting === 0} />
      <span className="digits min-w-0 flex-1 truncate">
        {counted(count, "active session")}
        {waiting > 0 && (
          <span className="text-blocked">{` · ${waiting} ${waiting === 1 ? "needs" : "need"} input`}</span>
        )}
      </span>
      <Icon name={isOpen ? "chevron-down" : "chevron-up"} className="size-3" />
    </button>
  );
}
