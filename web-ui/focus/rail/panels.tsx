/*
 * Builds the list of tools that a focus session's side rail offers. One call takes the session
 * together with its surroundings, such as the running flag, the turn state, the open console part
 * and the editor, and hands each panel just the share it needs. Panels reach the rest of the
 * screen through these values: text goes to the session through one shared send callback, files
 * open through the editor access, and saved prompts get a target worked out from the open console
 * part. Four of the panels are loaded through dynamic imports, the others come with this module.
 */
import type { ReactNode } from "react";
import type { FocusTurnState } from "../../../common/focus/live-events.js";
import type { FocusSession } from "../../../common/records/focus-session.js";
import { Icon } from "../../kit/icon.js";
import type { IconName } from "../../kit/icon-registry.js";
import { onDemand } from "../../shell/on-demand.js";
import type { ConsoleTarget } from "../console/session-console.js";
import type { EditorAccess } from "../editor/editor-access.js";
import { sendText } from "../model/send-text.js";
import { BookmarksPanel } from "./bookmarks/bookmarks-panel.js";
import { ClipsPanel } from "./clips/clips-panel.js";
import { AttachedFilesPanel } from "./files/attached-files-panel.js";
import { NotesPanel } from "./notes/notes-panel.js";
import { PlanPanel } from "./plan/plan-panel.js";
import type { InjectionTarget } from "./prompts/inject-prompt.js";
import { SavedPromptsPanel } from "./prompts/saved-prompts-panel.js";
import type { RailPanel } from "./rail-panel.js";
import { SkillsLoaderPanel } from "./skills/skills-loader-panel.js";
import { SpecsPanel } from "./specs/specs-panel.js";
import { TimerPanel } from "./timer/timer-panel.js";
import { AddedTodosPanel } from "./todos/added-todos-panel.js";
import { TranscriptSearchPanel } from "./transcript/transcript-search-panel.js";
import { TurnsPanel } from "./turns/turns-panel.js";

/**
 * The dynamic import keeps the panel's code out of this module's own imports. The module exports
 * its component by name, so `then` picks that export out of the loaded module.
 */
const TextToolsPanel = onDemand(() =>
  import("./text-tools/text-tools-panel.js").then((file) => file.TextToolsPanel),
);
const OutlinePanel = onDemand(() => import("./outline/outline-panel.js").then((file) => file.OutlinePanel));
const RegexTesterPanel = onDemand(() =>
  import("./regex/regex-tester-panel.js").then((file) => file.RegexTesterPanel),
);
const CompareTextPanel = onDemand(() =>
  import("./compare/compare-text-panel.js").then((file) => file.CompareTextPanel),
);

interface RailSurroundings {
  session: FocusSession;
  running: boolean;
  /**
   * Reaches the Turns panel as a plain boolean, which is true for "working" and false for every
   * other state.
   */
  turn: FocusTurnState;
  /** The open part of the console. Saved prompts are sent there, unless it is a shell. */
  target: ConsoleTarget;
  editor: EditorAccess;
  onOpenDiff: (path: string, turn: number) => void;
}

/** Returns a session's tools in their default order. Only the content of the open one is rendered. */
export function railPanels(around: RailSurroundings): RailPanel[] {
  const { session, running, turn, target, editor, onOpenDiff } = around;
  // `void` drops the promise, so a panel that calls this can't wait for the message to be sent or
  // learn how it went.
  const onSend = (text: string) => void sendText(session.id, text);
  // Turns an icon name into the rendered icon. An entry that needs an extra field spreads the
  // result, as the transcript does for `isSearch`. An entry whose icon is not in the registry is
  // written out in full, as the regex tester is with its text icon.
  const panel = (key: string, title: string, icon: IconName, content: ReactNode): RailPanel => ({
    key,
    title,
    content,
    icon: <Icon name={icon} />,
  });
  const common = { session, running };
  const withEditor = { session, running, editor, onSend };
  return [
    panel(
      "injectory",
      "Saved Prompts",
      "bookmark",
      <SavedPromptsPanel {...common} activeTarget={targetOf(session, target)} />,
    ),
    panel("notes", "Notes", "notepad", <NotesPanel {...common} onSend={onSend} />),
    panel("clips", "Clipboard", "clipboard", <ClipsPanel session={session} />),
    {
      ...panel("transcript", "Transcript", "search", <TranscriptSearchPanel session={session} />),
      isSearch: true,
    },
    panel("files", "Files", "paperclip", <AttachedFilesPanel {...common} />),
    panel("skills", "Skills", "layers", <SkillsLoaderPanel {...common} />),
    panel(
      "turns",
      "Turns",
      "clock",
      <TurnsPanel {...common} claudeWorking={turn === "working"} onOpenDiff={onOpenDiff} onSend={onSend} />,
    ),
    panel("plan", "Plan", "list-check", <PlanPanel session={session} editor={editor} />),
    panel("specs", "Specs", "file", <SpecsPanel {...withEditor} />),
    panel("texttools", "Text tools", "wrench", <TextToolsPanel {...withEditor} />),
    panel("todos", "Added TODOs", "check", <AddedTodosPanel sessionId={session.id} editor={editor} />),
    panel("bookmarks", "Bookmarks", "pin", <BookmarksPanel {...withEditor} />),
    panel("outline", "Outline", "diagram", <OutlinePanel editor={editor} />),
    {
      key: "regex",
      title: "Regex tester",
      icon: <span className="font-mono text-label font-bold">.*</span>,
      content: <RegexTesterPanel editor={editor} />,
    },
    panel("compare", "Compare text", "swap", <CompareTextPanel session={session} editor={editor} />),
    panel("timer", "Timer", "stopwatch", <TimerPanel {...common} />),
  ];
}

/** Returns who gets a saved prompt: the open side chat, or else the agent, because prompts can't be sent to a shell. */
function targetOf({ children }: FocusSession, target: ConsoleTarget): InjectionTarget {
  // A target that equals no child's id falls through to the agent. That covers the agent's own
  // view, a shell, and a side chat that is no longer in the session.
  const child = children.find(({ id }) => id === target);
  return child ? { kind: "child", childId: child.id } : { kind: "main" };
}
