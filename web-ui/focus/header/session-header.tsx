/*
 * Draws the bar above an open session. The state comes in through the props and each click goes
 * back out through a callback, so nothing here remembers whether the setup, the prompt or a save
 * is open or under way. The main component passes all its props on to the branch badge, the save
 * buttons and the agent's state, and each of them picks out what it needs. Whether the agent runs
 * decides the most: it switches between the save buttons and End session, and it changes the
 * wording of the badges.
 */
import { useRef } from "react";
import type { FocusTurnState } from "../../../common/focus/live-events.js";
import type { FocusSession } from "../../../common/records/focus-session.js";
import { Badge } from "../../kit/badge.js";
import { Button } from "../../kit/button.js";
import { classNames } from "../../kit/class-names.js";
import { Icon } from "../../kit/icon.js";
import { openBoardCard } from "../../shell/window-events.js";
import { colorFill } from "../model/colors.js";
import { FocusKeeper } from "../model/focus-keeper.js";
import type { FocusLayout } from "../model/layout.js";
import { type Usage, usageBadge } from "./badge-rules.js";
import { BranchBadge, GithubBadge } from "./git-badges.js";
import { PreviewsMenu } from "./previews-menu.js";
import { PromptPopover } from "./prompt-popover.js";

export interface SessionHeaderProps {
  session: FocusSession;
  /**
   * Save and Save as template need a stopped session, and End session needs a running one, so
   * these buttons don't appear together.
   */
  running: boolean;
  /**
   * Counts only while the session is running. Otherwise the badge reads "not running", whatever
   * this says.
   */
  turn: FocusTurnState;
  /** The branch that the agent works on. `worktree` is null if the agent works in the session's folder. */
  branch: string | null;
  worktree: { name: string; path: string } | null;
  /**
   * Passed through usageBadge, which turns it into the label and title of a badge, or into nothing
   * to show.
   */
  usage: Usage | null;
  setupOpen: boolean;
  orientation: FocusLayout["orientation"];
  saving: boolean;
  savingTemplate: boolean;
  /**
   * Held by the owner of this header. The prompt's panel also needs a running agent that waits, so
   * true alone doesn't show it.
   */
  promptOpen: boolean;
  onBack: () => void;
  onSave: () => void;
  onSaveAsTemplate: () => void;
  onKill: () => void;
  onOpenSetup: () => void;
  onToggleLayout: () => void;
  /**
   * Both opens and closes the prompt's panel, because the panel gets it as its onClose. It
   * therefore has to flip promptOpen, not just set it to true.
   */
  onTogglePrompt: () => void;
  onOpenPreview: (url: string) => void;
}

/** The session's name and state, and what can be done with it. */
export function SessionHeader(props: SessionHeaderProps) {
  const { session, running, orientation, setupOpen } = props;
  const { id, workingProjectDir, isTemplate, cardLink } = session;
  // The GitHub badge, the branch badge and the previews menu are mounted only with a folder, so a
  // session without one doesn't start them at all.
  const hasFolder = workingProjectDir !== "";
  const usage = usageBadge(props.usage);
  // An empty name has to fall back too, so this uses || where ?? would leave the heading blank.
  const name = session.name || "Untitled session";
  return (
    <header className="flex min-h-11 shrink-0 flex-wrap items-center gap-x-2 gap-y-1 border-b border-hairline bg-surface-1 px-2 py-1">
      <Button type="button" variant="ghost" size="sm" data-way-back onClick={props.onBack}>
        ← Sessions
      </Button>
      <span
        aria-hidden="true"
        className={classNames("size-2.5 shrink-0 rounded-pill", colorFill(session.color))}
      />
      <h2 title={name} className="max-w-64 min-w-12 truncate font-semibold">
        {name}
      </h2>
      <div className="flex min-w-64 flex-1 flex-wrap items-center gap-x-1.5 gap-y-1">
        {hasFolder && <GithubBadge sessionId={id} />}
        {props.branch && <AgentBranch {...props} branch={props.branch} />}
        {hasFolder && <BranchBadge sessionId={id} />}
        {cardLink && (
          <button
            type="button"
            title="Show this card on its board"
            onClick={() => openBoardCard(cardLink.projectSlug, cardLink.cardId)}
            className="max-w-56 rounded-pill"
          >
            <Badge>
              <span className="truncate">card: {cardLink.cardId}</span>
            </Badge>
          </button>
        )}
        {usage && (
          <Badge title={usage.title} className="digits font-mono font-normal">
            {usage.label}
          </Badge>
        )}
        {isTemplate && <Badge tone="accent">template</Badge>}
        {hasFolder && <PreviewsMenu sessionId={id} onOpen={props.onOpenPreview} />}
        <AgentState {...props} />
      </div>
      <FocusKeeper data-help="focus#header" className="flex flex-wrap items-center gap-1">
        <Button
          type="button"
          variant="ghost"
          size="sm"
          title="Session setup"
          aria-pressed={setupOpen}
          onClick={props.onOpenSetup}
        >
          <Icon name="gear" />
          Setup
        </Button>
        <Button
          type="button"
          variant="ghost"
          size="sm"
          title={
            orientation === "stacked"
              ? "Put the console beside the editor"
              : "Put the console below the editor"
          }
          onClick={props.onToggleLayout}
        >
          {orientation === "stacked" ? "⇆" : "⇅"} Layout
        </Button>
        <SaveButtons {...props} />
        {running && (
          <Button
            type="button"
            variant="ghost"
            size="sm"
            title="Ends Claude, the side chats and all shells of this session. The conversation can be resumed."
            className="text-blocked!"
            onClick={props.onKill}
          >
            End session
          </Button>
        )}
      </FocusKeeper>
    </header>
  );
}

/**
 * Both buttons wait until the session has stopped. A stopped session that is neither saved nor a
 * template shows both, a saved one only Save as template, and a saved template none. The span
 * stays even when it is empty, so the data-tour mark can still be found. The rest object holds all
 * remaining props, but only the two save callbacks are read from it.
 */
function SaveButtons({ session, running, saving, savingTemplate, ...on }: SessionHeaderProps) {
  return (
    <span data-tour="save-buttons" className="flex items-center gap-1">
      {!running && !session.saved && (
        <Button type="button" size="sm" disabled={saving} onClick={on.onSave}>
          {saving ? "Saving…" : "Save"}
        </Button>
      )}
      {!running && !session.isTemplate && (
        <Button
          type="button"
          variant="ghost"
          size="sm"
          title="Save this setup as a reusable template"
          disabled={savingTemplate}
          onClick={on.onSaveAsTemplate}
        >
          {savingTemplate ? "Saving…" : "Save as template"}
        </Button>
      )}
    </span>
  );
}

/**
 * Narrows the branch to a string. The header checks for a branch before it renders the badge and
 * passes it separately, after the spread props, so that the checked value wins over the nullable
 * one.
 */
interface AgentBranchProps extends Pick<SessionHeaderProps, "worktree" | "running"> {
  branch: string;
}

/**
 * Tells where the branch is checked out. For branch "fix-menu" in a worktree named "blue", the
 * label is "fix-menu · blue" in the accent tone. Without a worktree, it is just "fix-menu" in the
 * neutral tone.
 */
function AgentBranch({ branch, worktree, running }: AgentBranchProps) {
  // Completes both variants of the title below, so it has to read well after "working on fix-menu"
  // and after "fix-menu is checked out", and it brings the full stop.
  const location = worktree
    ? `in the worktree ${worktree.path}, not in this session's folder.`
    : "in this session's folder.";
  return (
    <Badge
      tone={worktree ? "accent" : "neutral"}
      title={running ? `Claude is working on ${branch} ${location}` : `${branch} is checked out ${location}`}
    >
      <Icon name="branch" />
      <span className="max-w-72 truncate">
        {branch}
        {worktree && ` · ${worktree.name}`}
      </span>
    </Badge>
  );
}

/**
 * Shows either the button for a waiting agent or a plain status badge. If the turn changes while
 * the panel is open, the panel disappears with the button, but onTogglePrompt isn't called, so
 * promptOpen is still true until its owner resets it.
 */
function AgentState(props: SessionHeaderProps) {
  const { session, running, turn, promptOpen, onTogglePrompt } = props;
  // Handed to the panel as its trigger. The button and the panel depend on the same isWaiting, so
  // the panel isn't rendered without its button.
  const trigger = useRef<HTMLButtonElement>(null);
  const isWaiting = running && turn === "waiting";
  // Read only for a running agent that isn't waiting. A turn of "none" gives the plain "running",
  // since nothing more is known about the agent then.
  const words = { working: "Claude working", idle: "Claude idle", none: "running", waiting: "running" };
  return (
    <>
      {isWaiting && (
        <button
          ref={trigger}
          type="button"
          title="Answer Claude's prompt here"
          aria-haspopup="dialog"
          aria-expanded={promptOpen}
          onClick={onTogglePrompt}
          className="rounded-pill"
        >
          <Badge tone="warn">Claude needs you</Badge>
        </button>
      )}
      {isWaiting && promptOpen && (
        <PromptPopover sessionId={session.id} trigger={trigger} onClose={onTogglePrompt} />
      )}
      {/* Always rendered, because screen readers only announce a text that appears in an existing element. */}
      <span role="status" className="contents">
        {!isWaiting && (
          <Badge tone={running ? "running" : "neutral"}>{running ? words[turn] : "not running"}</Badge>
        )}
      </span>
    </>
  );
}
