import { KeyedQueue } from "./keyed-queue.js";
import { logFailure } from "./log.js";

/** For so long two machines that write at the same moment can miss each other. */
const LOOK_AGAIN_MS = 600;

/**
 * Changes of something that a service can only overwrite. Another machine may read it before a change and write
 * afterwards. So each change is looked at once more when such a write has arrived, while nobody waits for that.
 */
export class LookedAfter {
  private readonly queue = new KeyedQueue();
  private readonly looks = new Map<string, { look: () => Promise<void>; timer: NodeJS.Timeout }>();

  /** `look` finds what was written missing, and writes it once more. */
  change<T>(key: string, change: () => Promise<{ result: T; look: () => Promise<void> }>): Promise<T> {
    return this.queue.run(key, async () => {
      // Whoever goes on from their last change, has to find it there: a later look would undo what they do now.
      await this.lookNow(key);
      const { result, look } = await change();
      const timer = setTimeout(() => void this.queue.run(key, () => this.lookNow(key)), LOOK_AGAIN_MS);
      timer.unref();
      this.looks.set(key, { look, timer });
      return result;
    });
  }

  private async lookNow(key: string): Promise<void> {
    const waiting = this.looks.get(key);
    if (!waiting) return;
    this.looks.delete(key);
    clearTimeout(waiting.timer);
    await waiting
      .look()
      .catch((error: unknown) => logFailure("cloud", "A change was not looked at again", error));
  }
}
