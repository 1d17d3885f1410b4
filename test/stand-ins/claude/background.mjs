/** @typedef {{ id: string, type: string, status: "running", description: string }} Task */

/** Work that continues after the turn that started it. The agent reports it to its Stop hook. */
export class Background {
  /** @type {Task[]} */
  running = [];
  #count = 0;

  /** @param {(task: Task) => void} ended */
  constructor(ended) {
    this.ended = ended;
  }

  /**
   * @param {string} type "shell", "subagent", "monitor" or another kind
   * @param {number} ms 0 for work that never ends
   * @param {string} description
   */
  begin(type, ms, description) {
    this.#count += 1;
    /** @type {Task} */
    const task = { id: `b${this.#count}`, type, status: "running", description };
    this.running.push(task);
    if (ms === 0) return;
    setTimeout(() => {
      this.running = this.running.filter((other) => other !== task);
      this.ended(task);
    }, ms).unref();
  }
}
