import type { LinkedTask } from "../../../common/records/board.js";
import type { ProjectMeta } from "../../../common/records/project.js";
import type { AgentsContext, SourceTask } from "../../agents/context.js";
import { RpcError } from "../../lib/rpc-error.js";

export type TaskProvider = LinkedTask["provider"];
export type RepoProvider = Exclude<TaskProvider, "teamwork">;

/** A task that can be imported. */
export interface OfferedTask extends Pick<SourceTask, "provider" | "id" | "title" | "body" | "url"> {
  updatedAt?: string;
  /** "updated": it has changed since its card was made. */
  state: "new" | "updated";
  linkedCardId?: string;
}

export interface TaskListing {
  available: boolean;
  tasks: OfferedTask[];
  /** What to do when nothing can be listed. */
  hint?: string;
  /** The project has none yet, and a person has to choose. */
  needsSource?: boolean;
  source?: string;
  /** Those that are on the board already. */
  hiddenCount?: number;
}

export interface RepoListing {
  available: boolean;
  repos: { fullName: string; url: string }[];
  hint?: string;
}

export interface ImportedTasks {
  created: { cardId: string; title: string }[];
  /** How many were on the board already. */
  skipped: number;
  /** How many cards took over a newer text. */
  refreshed: number;
  failed: { id: string; error: string }[];
  /** Whether their prompts are still being improved. */
  enhancing: boolean;
}

export interface PreparedTask {
  title: string;
  enhancedPrompt: string;
  raw: string;
  url: string;
  imageCount: number;
  linkedTask: Pick<LinkedTask, "provider" | "id" | "url" | "title">;
}

/** The repository that a project's folder came from, if issues can be read there. */
export async function detectRemote(): Promise<{ provider: RepoProvider; repo: string } | null> {
  return null;
}

/** Null makes the project use the repository that its folder came from. */
export function setTaskSources(
  { registry }: Pick<AgentsContext, "registry">,
  {
    slug,
    ...sources
  }: { slug: string; githubRepo?: string | null | undefined; gitlabProject?: string | null | undefined },
): Promise<ProjectMeta> {
  return registry.updateMeta(slug, sources);
}

export async function turnedOff({ provider }: { provider: TaskProvider }): Promise<never> {
  throw new RpcError(
    "PRECONDITION_FAILED",
    `The ${provider} integration is turned off. Enable it in Settings → Connections → Integrations.`,
  );
}
