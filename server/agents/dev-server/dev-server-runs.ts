import { DevServerRun, type SearchTimes } from "./dev-server-run.js";
import type { CopyRequest } from "./prepare-copy.js";
import type { ProjectRunState } from "./run-state.js";

export type { ProjectRunState } from "./run-state.js";

const TIMES: SearchTimes = { searchMs: 90_000, pollMs: 750 };

/** The dev servers of all projects, at most one for each. */
export class DevServerRuns {
  /** Also contains runs that ended by themselves, so that users see how they ended. */
  private readonly runs = new Map<string, DevServerRun>();
  private readonly times: SearchTimes;

  constructor(times = TIMES) {
    this.times = times;
  }

  /** Starts a run. First stops the project's previous one. */
  start(request: CopyRequest): Promise<ProjectRunState> {
    const earlier = this.runs.get(request.projectId)?.end();
    const run = new DevServerRun(request, earlier ?? Promise.resolve(), this.times);
    this.runs.set(request.projectId, run);
    return run.begin();
  }

  /** Stops a project's run. Resolves when none of its processes is left. Null if there was no run. */
  async stop(projectId: string): Promise<ProjectRunState | null> {
    const run = this.runs.get(projectId);
    if (!run) return null;
    await run.end();
    if (this.runs.get(projectId) === run) this.runs.delete(projectId);
    return run.state;
  }

  get(projectId: string): ProjectRunState | null {
    return this.runs.get(projectId)?.state ?? null;
  }

  async stopAll(): Promise<void> {
    await Promise.all([...this.runs.keys()].map((projectId) => this.stop(projectId)));
  }
}

export const projectRuns = new DevServerRuns();
