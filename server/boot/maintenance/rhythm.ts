/** When a step runs, counted in ticks. */
export interface Pace {
  name: string;
  /** Steps on the same track never run at the same time. Defaults to the step's name. */
  track?: string;
  /** The tick at which the step runs first. Defaults to 1. */
  first?: number;
  /** How many ticks later the step runs again. Defaults to 1. */
  every?: number;
}

/**
 * Decides when a step is due for a subject, such as a project. Keeps a step from running twice at the same time for the
 * same subject.
 */
export class Rhythm {
  private ticks = 0;
  private readonly dueAt = new Map<string, number>();
  private readonly underWay = new Set<string>();

  tick(): void {
    this.ticks += 1;
  }

  /** Runs a step if it is due. If its track is busy, the step stays due. */
  async run(
    { name, track = name, first = 1, every = 1 }: Pace,
    subject: string,
    work: () => unknown,
  ): Promise<void> {
    const step = `${name}/${subject}`;
    const key = `${track}/${subject}`;
    if (this.ticks < (this.dueAt.get(step) ?? first) || this.underWay.has(key)) return;
    this.dueAt.set(step, this.ticks + every);
    await this.alone(key, work);
  }

  /**
   * Runs work, unless other work for the same `key` is still running. Never throws, because the next tick tries
   * again.
   */
  async alone(key: string, work: () => unknown): Promise<void> {
    if (this.underWay.has(key)) return;
    this.underWay.add(key);
    try {
      await work();
    } catch {
      // Ignore this. If something could not be read or reached, the module that failed tells the user.
    } finally {
      this.underWay.delete(key);
    }
  }
}
