import { DevServerRun, type SearchTimes } from "./dev-server-run.js";
import type { CopyRequest } from "./prepare-copy.js";
import type { ProjectRunState } from "./run-state.js";

export type { ProjectRunState } from "./run-state.js";

const TIMES: SearchTimes = { searchMs: 90_000, pollMs: 750 };

/** The dev servers of all projects, one for each. */
export class DevServerRuns {
  /** Also holds runs that have ended by themselves, so that people see how. */
  private readonly runs = new Map<string, DevServerRun>();
  private readonly times: SearchTimes;

  constructor(times = TIMES) {
    this.times = times;
  }

  /** Takes the place of the project's run, which has ended before anything of the new one begins. */
  start(request: CopyRequest): Promise<ProjectRunState> {
    const earlier = this.runs.get(request.projectId)?.end();
    const run = new DevServerRun(request, earlier ?? Promise.resolve(), this.times);
    this.runs.set(request.projectId, run);
    return run.begin();
  }

  /** Resolves when no process of the run is left; with null when there was none. */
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
