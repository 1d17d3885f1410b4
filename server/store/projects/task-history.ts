import { join } from "node:path";
import { drawShortId } from "../../lib/short-id.js";
import { readStateFile } from "../json-file.js";
import { getProjectDir } from "../paths.js";
import { updateProjectFile } from "./project-file.js";

const MAX_ENTRIES = 200;

/** What happened to a card, with its texts at that time. */
export interface TaskEvent {
  projectSlug: string;
  cardTitle: string;
  cardPrompt: string;
  action: string;
}

export interface TaskHistoryEntry extends TaskEvent {
  id: string;
  timestamp: string;
}

const historyPath = (slug: string) => join(getProjectDir(slug), "history.json");

/** Adds an entry at the start of the project's task history. */
export async function logHistory(slug: string, event: TaskEvent): Promise<void> {
  const entry = { ...event, id: drawShortId(), timestamp: new Date().toISOString() };
  await updateProjectFile<TaskHistoryEntry[]>(slug, historyPath(slug), (entries) =>
    [entry, ...(entries ?? [])].slice(0, MAX_ENTRIES),
  );
}

/** Returns the entries, the newest first. */
export async function getHistory(slug: string): Promise<TaskHistoryEntry[]> {
  return (await readStateFile<TaskHistoryEntry[]>(historyPath(slug))).value ?? [];
}
