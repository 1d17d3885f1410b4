import type { ServerContext } from "../../api/context.js";
import type { ProjectWithSlug } from "../../store/projects/project-registry.js";

/** What a step of the upkeep gets. */
export interface Pass {
  ctx: ServerContext;
  /** Aborted when the server begins to close. Nothing is changed any more from then on. */
  signal: AbortSignal;
  /** Lets a part take its time: the step does not wait for it, and it never runs beside itself. */
  aside(subject: string, work: () => unknown): void;
}

/** What a step gets that looks at one project after the other, independently. */
export interface ProjectPass extends Pass {
  project: ProjectWithSlug;
}
