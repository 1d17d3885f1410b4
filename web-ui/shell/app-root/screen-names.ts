import { appModeRows, availableAppModes, type PageFeature, pageIdOfMode } from "../app-modes.js";
import type { Area, Navigation, SubView } from "./navigation/navigation.js";

export interface ScreenNames {
  /** The name in the screen's own header. */
  name: string;
  /** The title of the window. Null on the first screen, where the program's name is enough. */
  title: string | null;
  /** The name within a sentence, such as "Skip to the board". */
  inSentence: string;
}

const areas: Record<Area, string> = {
  tasks: "All Projects",
  emails: "Client Emails",
  comments: "Comments",
  inbox: "Inbox",
  suggestions: "Suggestions",
  admin: "Admin",
};

const subViews: Record<Exclude<SubView, "board">, string> = { git: "Git", memory: "Memory", scope: "Scope" };

export function modeLabel({ mode }: Navigation, features: readonly PageFeature[] | undefined): string {
  // Also searches the screens that are switched off, because an open one stays open until the user leaves it.
  const row = [...availableAppModes(features), ...appModeRows].find((other) => other.mode === mode);
  return row?.label ?? pageIdOfMode(mode) ?? mode;
}

export function screenNames(
  at: Navigation,
  projects: readonly { id: string; name: string }[] | undefined,
  features: readonly PageFeature[] | undefined,
): ScreenNames {
  const { mode, project, card, subView, area } = at;
  if (mode !== "dev") return named(modeLabel(at, features));
  if (project === null) return { ...named(areas[area]), ...(area === "tasks" && { title: null }) };
  const projectName = projects?.find(({ id }) => id === project)?.name ?? "Project";
  if (card !== null) return { ...named(projectName), inSentence: "the card" };
  if (subView === "board") return { ...named(projectName), inSentence: "the board" };
  const name = subViews[subView];
  return { ...named(name), title: `${name} – ${projectName}` };
}

const named = (name: string): ScreenNames => ({ name, title: name, inSentence: name });
