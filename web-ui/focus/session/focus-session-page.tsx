/*
 * Puts together the page of one session: header, workspace with the console inside it, tool rail
 * and setup drawer. The outer component deals with a session that is missing, loading or failed,
 * and the inner one runs its hooks only once there is a record. The inner component owns what the
 * parts share, such as the layout, the console's target and the shells, and hands down callbacks
 * that change it. Parts that need the workspace reach it through a ref, which can be empty, so
 * these calls do nothing or give null until it is filled. Starting, saving and ending are left to
 * the session actions, whose progress comes back through hooks.
 */
import { useEffect, useMemo, useRef, useState } from "react";
import type { FocusSession } from "../../../common/records/focus-session.js";
import { Button } from "../../kit/button.js";
import { confirmDialog } from "../../kit/dialog-queue.js";
import { Failure } from "../../kit/failure.js";
import { Modal } from "../../kit/modal.js";
import { findNewOwner } from "../../shell/completion/ask-while-working.js";
import { Waiting } from "../../shell/on-demand.js";
import { focusTerminalSoon } from "../../shell/terminal/terminal-focus.js";
import { focusAgentId } from "../../shell/terminal/terminal-id.js";
import { hasUnsavedFiles } from "../../shell/unsaved-files.js";
import { childLabel } from "../console/chats/child-tab.js";
import { useShellOpener } from "../console/open-shell.js";
import { type ConsoleTarget, SessionConsole } from "../console/session-console.js";
import { SessionShells } from "../console/session-shells.js";
import { RESTORE } from "../console/split-pane.js";
import type { EditorAccess } from "../editor/editor-access.js";
import { SessionHeader, type SessionHeaderProps } from "../header/session-header.js";
import { followFocus } from "../model/follow-focus.js";
import {
  type FocusLayout,
  firstFocusLayout,
  onFocusWidth,
  readFocusLayout,
  writeFocusLayout,
} from "../model/layout.js";
import { toggleBookmarkAtCursor } from "../rail/bookmarks/toggle-bookmark.js";
import { useLegacyBlueprintConversion } from "../rail/legacy-blueprints.js";
import { railPanels } from "../rail/panels.js";
import { ToolRail } from "../rail/tool-rail.js";
import { useTurnNotifications } from "../rail/turn-notifications.js";
import { useCanLogTime, useCompleteTrackedCard } from "../setup/complete-tracked-card.js";
import { NotRunningPanel } from "../setup/not-running-panel.js";
import { SessionSetupDrawer } from "../setup/session-setup-drawer.js";
import type { WorkspaceController } from "../workspace/controller.js";
import { FocusWorkspaceView, type ReviewTarget } from "../workspace/focus-workspace-view.js";
import { useClipCapture } from "./clip-capture.js";
import { CardName, useLeaving } from "./leaving.js";
import { useLiveState } from "./live-feed.js";
import {
  endSession,
  saveAsTemplate,
  saveSession,
  spawnAgent,
  useAgentStarts,
  useIsSaving,
  useIsSpawning,
} from "./session-actions.js";
import { type FocusSessionState, useFocusSession, useSessionUsage } from "./session-record.js";
import { useWorkSigns } from "./work-signs.js";

interface FocusSessionPageProps {
  sessionId: string;
  onExit: () => void;
}

/** The page of one session, with its files, its agent and its tools. */
export function FocusSessionPage({ sessionId, onExit }: FocusSessionPageProps) {
  const state = useFocusSession(sessionId);
  // A failure doesn't replace a session that has already been loaded. It only fills the page while
  // there is no session, and otherwise appears as a strip above the workspace.
  const { session, isGone, failure } = state;
  // If there are unsaved files, keep showing them, so that the user can copy their text.
  if (isGone && !(session && hasUnsavedFiles())) {
    return (
      <div className="m-auto flex flex-col items-center gap-3 p-6">
        <p>This session no longer exists.</p>
        <Button type="button" size="sm" data-way-back onClick={onExit}>
          Back to sessions
        </Button>
      </div>
    );
  }
  if (!session) return failure ? <Failure className="m-auto p-6">{failure}</Failure> : <Waiting />;
  return <OpenSession session={session} state={state} onExit={onExit} />;
}

interface OpenSessionProps {
  session: FocusSession;
  state: FocusSessionState;
  onExit: () => void;
}

/**
 * A template never counts as unstarted, even though it may have no start on record.
 */
const isUnstarted = ({ isTemplate, lastSpawnedAt }: FocusSession) => !isTemplate && lastSpawnedAt === null;

/** Whether nobody has set up the session yet. */
const isNew = (session: FocusSession) => isUnstarted(session) && session.workingProjectDir === "";

function OpenSession({ session, state, onExit }: OpenSessionProps) {
  const { id: sessionId, workingProjectDir: folder, cardLink } = session;
  const { running, canResume, failure } = state;
  const { turn } = useLiveState(sessionId);
  // The live state alone isn't enough: a turn that is marked as waiting only counts while the
  // agent runs.
  const isWaiting = running && turn === "waiting";
  const [target, setTarget] = useState<ConsoleTarget>("main");
  // Computed once from the width at the first render. Later changes of the width arrive through
  // the subscription below.
  const [layout, setLayout] = useState(() => firstFocusLayout(window.innerWidth));
  // Merges into the latest state, since the subscription is made once and would otherwise keep the
  // layout of the first render. It returns what onFocusWidth returns, which React calls as the
  // cleanup.
  useEffect(() => onFocusWidth((change) => setLayout((before) => ({ ...before, ...change }))), []);
  // Only the first render decides whether the drawer opens by itself. Choosing a folder in it
  // makes the session no longer new, but doesn't close the drawer under the user's hands.
  const [isSetupOpen, setSetupOpen] = useState(() => isNew(session));
  // Whether the setup drawer is open for a first start. The page then hides its own folder picker and start buttons,
  // because the drawer would half cover them.
  const isFirstSetup = isSetupOpen && isUnstarted(session) && state.startFailure === null;
  const [isPromptOpen, setPromptOpen] = useState(false);
  const [hasEnded, setEnded] = useState(false);
  // Passed to the workspace view as its slot. It is read when something is called and not during
  // rendering, because a change of a ref doesn't render the page again.
  const workspace = useRef<WorkspaceController>(null);
  // Kept in state so that it is the same object on every render. Effects that depend on it, such
  // as the one for the bookmark key, would otherwise be set up again each time. The methods look
  // into the ref at the moment of the call, so they still see the current file.
  const [editor] = useState(
    (): EditorAccess => ({
      view: () => workspace.current?.activeView() ?? null,
      activeFile: () => workspace.current?.activeFile() ?? null,
      openAt: (path, line) => workspace.current?.openAt(path, line),
    }),
  );
  useBookmarkKey(sessionId, editor);
  // biome-ignore lint/correctness/useExhaustiveDependencies: another folder needs new shells.
  const shells = useMemo(() => new SessionShells(sessionId), [sessionId, folder]);
  const isSpawning = useIsSpawning(sessionId);
  // Gets the ref so that it can deal with the workspace before the page is left. The header's back
  // button calls its leave function, and its question is rendered at the end of the page.
  const leaving = useLeaving(session, running, workspace, onExit);
  useClipCapture(sessionId);
  // Work is only reported while the agent runs and a time entry is active.
  useWorkSigns(sessionId, running && session.activeTimeEntryId !== null);
  useLegacyBlueprintConversion(folder);
  useTurnNotifications(session.name, turn, running, () => setPromptOpen(true));
  // Without this, the prompt would stay marked as open after the agent goes on, and would be shown
  // again at its next question.
  useEffect(() => {
    if (!isWaiting) setPromptOpen(false);
  }, [isWaiting]);

  // Applies a change that the user makes. The stored layout is read again and gets only this
  // change, so values that the window's width has set on the screen aren't stored as the user's
  // choice.
  const changeLayout = (change: Partial<FocusLayout>) => {
    setLayout({ ...layout, ...change });
    writeFocusLayout({ ...readFocusLayout(), ...change });
  };
  // Makes a shell visible when one is asked for from elsewhere on the page. A minimized console
  // has to come back first. In a split console the target stays as it is, and without a split it
  // switches to the shells.
  useShellOpener(sessionId, () => {
    if (layout.minimized === "console") changeLayout({ minimized: "none" });
    if (!layout.consoleSplit) setTarget("__shell__");
    shells.select(shells.get().selected);
  });
  // Only close the setup after a start from this window. After a start from another window, the user may still be
  // typing in it.
  useAgentStarts(sessionId, () => setSetupOpen(false));
  // Each step can stop the rest: the user declines because of the shells, ending the session
  // fails, or no card is linked. The dialog about the card therefore only appears after the
  // session has really ended.
  const end = async () => {
    if (!(await shells.confirmEnd())) return;
    if (!(await endSession(sessionId)) || !cardLink) return;
    // If a colleague is working on the card now, don't ask what to do with it.
    if ((await findNewOwner(cardLink.projectSlug, cardLink.cardId)) === null) setEnded(true);
  };
  // Shared by the panel for a stopped agent and the setup drawer, so that both start the agent in
  // the same way and show the same progress.
  const start = {
    session,
    canResume,
    spawning: isSpawning,
    // The conversation is optional and is passed on unchanged. The promise isn't awaited, because
    // the progress comes back through useIsSpawning.
    onSpawn: (mode: "fresh" | "resume", conversation?: string) =>
      void spawnAgent(sessionId, mode, conversation),
  };
  return (
    <div className="flex min-h-0 min-w-0 flex-1 flex-col">
      <HeaderWithUsage
        session={session}
        running={running}
        turn={turn}
        branch={state.branch}
        worktree={state.worktree}
        setupOpen={isSetupOpen}
        orientation={layout.orientation}
        saving={useIsSaving(sessionId, "save")}
        savingTemplate={useIsSaving(sessionId, "template")}
        promptOpen={isPromptOpen}
        onBack={leaving.leave}
        onSave={() => void saveSession(sessionId)}
        onSaveAsTemplate={() => void turnIntoTemplate(session)}
        onKill={() => void end()}
        onOpenSetup={() => setSetupOpen(!isSetupOpen)}
        onToggleLayout={() =>
          changeLayout({ orientation: layout.orientation === "stacked" ? "side" : "stacked" })
        }
        onTogglePrompt={() => setPromptOpen(!isPromptOpen)}
        onOpenPreview={(url) => workspace.current?.openPreview(url)}
      />
      {state.sequencerTimedOut && (
        <Strip>Setup commands may not all have been delivered — check the terminal.</Strip>
      )}
      {failure && <Strip>{state.isGone ? "This session no longer exists." : failure}</Strip>}
      <div className="relative flex min-h-0 min-w-0 flex-1">
        <FocusWorkspaceView
          sessionId={sessionId}
          folder={folder}
          layout={layout}
          onLayout={changeLayout}
          slot={workspace}
          isSetUpElsewhere={isFirstSetup}
          claudeRunning={running && session.runtime === "claude"}
          reviewTarget={reviewTargetOf(session, target)}
          console={
            <SessionConsole
              // Shells run in the folder, so another folder needs a new console.
              key={folder}
              session={session}
              shells={shells}
              running={running}
              active={target}
              onChange={setTarget}
              orientation={layout.orientation}
              split={layout.consoleSplit}
              splitRatio={layout.consoleRatio}
              onSplit={(consoleSplit) => changeLayout({ consoleSplit })}
              onSplitRatio={(consoleRatio) => changeLayout({ consoleRatio })}
              onMinimize={() => followFocus(() => changeLayout({ minimized: "console" }), RESTORE)}
              notRunning={
                isFirstSetup ? null : (
                  <NotRunningPanel
                    {...start}
                    startFailure={state.startFailure}
                    onEditSetup={() => setSetupOpen(true)}
                  />
                )
              }
            />
          }
        />
        <ToolRail
          panels={railPanels({
            session,
            running,
            turn,
            target,
            editor,
            // The workspace identifies this kind of diff by a string, so the turn's number is
            // converted: turn 4 opens with "turnAt" and "4".
            onOpenDiff: (path, n) => workspace.current?.openDiff(path, "turnAt", String(n)),
          })}
        />
        {isSetupOpen && (
          <SessionSetupDrawer
            {...start}
            running={running}
            onClose={() => {
              // Closing the drawer removes the element that had the focus. If the agent runs, the
              // focus goes to its terminal, so the user can type on at once.
              setSetupOpen(false);
              if (running) focusTerminalSoon(focusAgentId(sessionId));
            }}
          />
        )}
      </div>
      {leaving.question}
      {hasEnded && cardLink && (
        <SessionEndedDialog sessionId={sessionId} cardLink={cardLink} onClose={() => setEnded(false)} />
      )}
    </div>
  );
}

/** F11 bookmarks the line with the caret. */
function useBookmarkKey(sessionId: string, editor: EditorAccess): void {
  // Listens on the window, so the key works wherever the focus is on the page. The cleanup removes
  // the same function before another session gets its own listener.
  useEffect(() => {
    const onKeyDown = (event: KeyboardEvent) => {
      const hasModifier = event.ctrlKey || event.metaKey || event.altKey || event.shiftKey;
      // Leaves the key to the browser if a modifier is held or no file is active, because then
      // there is no line to bookmark.
      if (event.key !== "F11" || hasModifier || editor.activeFile() === null) return;
      // F11 would otherwise also switch the browser to full screen.
      event.preventDefault();
      void toggleBookmarkAtCursor(sessionId, editor);
    };
    window.addEventListener("keydown", onKeyDown);
    return () => window.removeEventListener("keydown", onKeyDown);
  }, [sessionId, editor]);
}

function Strip({ children }: { children: string }) {
  return (
    <p role="alert" className="shrink-0 border-b border-hairline bg-warn/14 px-3 py-1.5 text-warn-badge">
      {children}
    </p>
  );
}

/** A separate component, because the usage changes all the time and only the header shows it. */
function HeaderWithUsage(props: Omit<SessionHeaderProps, "usage">) {
  return <SessionHeader {...props} usage={useSessionUsage(props.session.id)} />;
}

/**
 * Tells the workspace which conversation should get its review comments, judged by the console's
 * current target.
 */
function reviewTargetOf({ children }: FocusSession, target: ConsoleTarget): ReviewTarget {
  // For "main", "__shell__" or a child that is gone, this is -1. The lookup then gives undefined,
  // and the target falls back to the main conversation. The index is also needed for the child's
  // label.
  const index = children.findIndex(({ id }) => id === target);
  const child = children[index];
  return child ? { kind: "child", childId: child.id, label: childLabel(child, index) } : { kind: "main" };
}

/**
 * Turns the session into a template. If the session has a conversation, asks first, because a template can't resume it.
 */
async function turnIntoTemplate({ id, claudeSessionId }: FocusSession): Promise<void> {
  // A session without a conversation has nothing to lose, so the dialog is skipped.
  const isSure =
    !claudeSessionId ||
    (await confirmDialog(
      "The session itself becomes the template, so its conversation can't be resumed any more. Duplicate the session first to keep both.",
      { title: "Save as template?", confirmLabel: "Save as template", danger: true },
    ));
  // If the user cancels, nothing is saved and the session stays as it was.
  if (isSure) await saveAsTemplate(id);
}

interface SessionEndedDialogProps {
  sessionId: string;
  cardLink: NonNullable<FocusSession["cardLink"]>;
  onClose: () => void;
}

/**
 * Asks what to do with the card once the session has ended. The card is already back in the
 * Backlog by then, so "Send to Backlog" merely closes the dialog, and only the other button
 * changes something.
 */
function SessionEndedDialog({ sessionId, cardLink, onClose }: SessionEndedDialogProps) {
  const { complete, isCompleting } = useCompleteTrackedCard(sessionId);
  // Only a definite false hides the part about logging time. An answer that isn't known yet counts
  // as yes.
  const canLog = useCanLogTime() !== false;
  const label = canLog ? "Complete card & log time" : "Complete card";
  return (
    <Modal
      open
      size="sm"
      title="Session ended"
      isBusy={isCompleting}
      onClose={onClose}
      footer={
        <>
          <Button type="button" variant="ghost" size="sm" disabled={isCompleting} onClick={onClose}>
            Send to Backlog
          </Button>
          <Button
            type="button"
            variant="primary"
            size="sm"
            disabled={isCompleting}
            onClick={async () => {
              // The dialog stays open if completing doesn't succeed, so the user can try again or
              // leave the card in the Backlog.
              if (await complete()) onClose();
            }}
          >
            {isCompleting ? "Completing…" : label}
          </Button>
        </>
      }
    >
      <p className="text-muted">
        Tracked card <CardName {...cardLink} /> went back to the Backlog. Complete it instead — it moves to
        {canLog
          ? " Done, the card is unlinked from this session, and you can log the tracked time to Teamwork."
          : " Done, and the card is unlinked from this session."}
      </p>
    </Modal>
  );
}
