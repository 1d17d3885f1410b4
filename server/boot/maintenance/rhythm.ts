/** When a step runs, counted in ticks. */
export interface Pace {
  name: string;
  /** Steps with the same track never run at the same time. Its own name when absent. */
  track?: string;
  /** Default: the first tick. */
  first?: number;
  /** Default: each tick. */
  every?: number;
}

/** Knows which steps are due, each for each of its subjects, and keeps them from running beside themselves. */
export class Rhythm {
  private ticks = 0;
  private readonly dueAt = new Map<string, number>();
  private readonly underWay = new Set<string>();

  tick(): void {
    this.ticks += 1;
  }

  /** Runs a step when it is due. One that finds its track taken stays due. */
  async run(
    { name, track = name, first = 1, every = 1 }: Pace,
    subject: string,
    work: () => unknown,
  ): Promise<void> {
    const step = `${name}/${subject}`;
    const place = `${track}/${subject}`;
    if (this.ticks < (this.dueAt.get(step) ?? first) || this.underWay.has(place)) return;
    this.dueAt.set(step, this.ticks + every);
    await this.alone(place, work);
  }

  /** Does nothing while something is under way in this place. Never fails: the next time tries again. */
  async alone(place: string, work: () => unknown): Promise<void> {
    if (this.underWay.has(place)) return;
    this.underWay.add(place);
    try {
      await work();
    } catch {
      // What can't be read or reached is not judged; its owner tells the user.
    } finally {
      this.underWay.delete(place);
    }
  }
}
