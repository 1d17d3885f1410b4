import { isFresh } from "../../lib/fresh.js";
import { logFailure } from "../../lib/log.js";

const FRESH_MS = 60_000;

interface Known<T> {
  value: T;
  askedAt: number;
}

/**
 * Remembers the last answer to each question. Later callers get it at once, while a newer one is fetched in the
 * background.
 */
export class LastKnown<T> {
  private answers = new Map<string, Known<T>>();
  private asking = new Map<string, Promise<T>>();

  constructor(private readonly now: () => number = Date.now) {}

  async get(key: string, ask: () => Promise<T>): Promise<T> {
    const known = this.answers.get(key);
    if (!known) return this.ask(key, ask);
    if (!isFresh(known.askedAt, FRESH_MS, this.now()))
      this.ask(key, ask).catch((error: unknown) => {
        logFailure("sites", "the last known answer stays", error);
      });
    return known.value;
  }

  forget(): void {
    this.answers = new Map();
    this.asking = new Map();
  }

  private ask(key: string, ask: () => Promise<T>): Promise<T> {
    const { answers, asking } = this;
    const running = asking.get(key);
    if (running) return running;
    const askedAt = this.now();
    const known = answers.get(key);
    // Set the time before asking, so that a question that fails isn't asked again at once.
    if (known) answers.set(key, { ...known, askedAt });
    const answer = ask().then((value) => {
      answers.set(key, { value, askedAt });
      return value;
    });
    asking.set(key, answer);
    const end = () => void asking.delete(key);
    answer.then(end, end);
    return answer;
  }
}
