import type { ServerContext } from "../../api/context.js";
import type { ProjectWithSlug } from "../../store/projects/project-registry.js";

/** What each maintenance step gets. */
export interface Pass {
  ctx: ServerContext;
  /** Aborted when the server starts to close. Nothing may be changed after that. */
  signal: AbortSignal;
  /**
   * Runs slow work in the background. The step doesn't wait for it, and the work for one subject never runs twice at
   * the same time.
   */
  aside(subject: string, work: () => unknown): void;
}

/** What a maintenance step gets if it runs separately for each project. */
export interface ProjectPass extends Pass {
  project: ProjectWithSlug;
}
