import type { FocusSession } from "../../../common/records/focus-session.js";
import { Icon } from "../../kit/icon.js";
import type { ConsoleTarget } from "../console/session-console.js";
import { sendText } from "../model/send-text.js";
import { ClipsPanel } from "./clips/clips-panel.js";
import { AttachedFilesPanel } from "./files/attached-files-panel.js";
import { NotesPanel } from "./notes/notes-panel.js";
import type { InjectionTarget } from "./prompts/inject-prompt.js";
import { SavedPromptsPanel } from "./prompts/saved-prompts-panel.js";
import type { RailPanel } from "./rail-panel.js";
import { SkillsLoaderPanel } from "./skills/skills-loader-panel.js";
import { TimerPanel } from "./timer/timer-panel.js";
import { TranscriptSearchPanel } from "./transcript/transcript-search-panel.js";

/** The tools of a session in their own order. Only the open one's content is drawn. */
export function railPanels(session: FocusSession, running: boolean, target: ConsoleTarget): RailPanel[] {
  const onSend = (text: string) => void sendText(session.id, text);
  return [
    {
      key: "injectory",
      title: "Saved Prompts",
      icon: <Icon name="bookmark" />,
      content: (
        <SavedPromptsPanel session={session} running={running} activeTarget={targetOf(session, target)} />
      ),
    },
    {
      key: "notes",
      title: "Notes",
      icon: <Icon name="notepad" />,
      content: <NotesPanel session={session} running={running} onSend={onSend} />,
    },
    {
      key: "clips",
      title: "Clipboard",
      icon: <Icon name="clipboard" />,
      content: <ClipsPanel session={session} />,
    },
    {
      key: "transcript",
      title: "Transcript",
      icon: <Icon name="search" />,
      content: <TranscriptSearchPanel session={session} />,
    },
    {
      key: "files",
      title: "Files",
      icon: <Icon name="paperclip" />,
      content: <AttachedFilesPanel session={session} running={running} />,
    },
    {
      key: "skills",
      title: "Skills",
      icon: <Icon name="layers" />,
      content: <SkillsLoaderPanel session={session} running={running} />,
    },
    {
      key: "timer",
      title: "Timer",
      icon: <Icon name="stopwatch" />,
      content: <TimerPanel session={session} running={running} />,
    },
  ];
}

/** The shells take no prompts: those go to the agent beside them. */
function targetOf({ children }: FocusSession, target: ConsoleTarget): InjectionTarget {
  const child = children.find(({ id }) => id === target);
  return child ? { kind: "child", childId: child.id } : { kind: "main" };
}
