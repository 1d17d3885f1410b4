import { CHANGED_ELSEWHERE } from "../../../common/changed-elsewhere.js";
import { refusalCause } from "../refusal-cause.js";
import { queryClient } from "../rpc.js";
import { isServerRefusal } from "../rpc-links.js";
import { isSame, namesOf, only } from "./typed-fields.js";

/** Saves fields; `began` has the values that they had before the user changed them. */
type Save<Fields, Answer> = (fields: Partial<Fields>, began: Partial<Fields>) => Promise<Answer>;

interface Sent<Fields> {
  fields: Partial<Fields>;
  began: Partial<Fields>;
  isUnderWay: boolean;
}

/**
 * Sends what the user types. If a response gets lost, for example because the computer went to sleep, the save may have
 * reached the server anyway. The server would then refuse the next save, because it takes the user's own text for
 * somebody else's change. In that case, sends the lost save again, which changes nothing if it had arrived, and then
 * the next one based on it. Real changes by others are still refused.
 */
export class TypedSender<Fields extends object> {
  private unanswered: readonly Sent<Fields>[] = [];

  /** The fields that may be stored although no response has confirmed it, the newest last. */
  get unsure(): Partial<Fields>[] {
    return this.unanswered.map(({ fields }) => fields);
  }

  /** Restores the unconfirmed saves from before the page was closed or reloaded. */
  resume(unsure: readonly Partial<Fields>[], began: Partial<Fields>): void {
    this.unanswered = unsure.map((fields) => ({ fields, began, isUnderWay: false }));
  }

  /**
   * Returns the values that the server will have when these fields reach it. `stored` has the values that the page last
   * read.
   */
  beganBy(
    fields: Partial<Fields>,
    began: Partial<Fields>,
    stored: Partial<Fields> | null = null,
  ): Partial<Fields> {
    const last = this.unanswered.at(-1);
    if (!last) return began;
    const hasArrived = (name: keyof Fields) =>
      stored !== null &&
      this.unsure.some((sent) => Object.hasOwn(sent, name) && isSame(sent[name], stored[name]));
    // A field that the user has put back to its old value is still a change if an unconfirmed save has stored another
    // value.
    const isPutBack = (name: keyof Fields) => isSame(fields[name], began[name]);
    const names = namesOf(began);
    const arrived = stored && !last.isUnderWay ? only(stored, names.filter(hasArrived)) : {};
    const coming = only(
      last.fields,
      names.filter((name) => last.isUnderWay || isPutBack(name)),
    );
    return { ...began, ...coming, ...arrived };
  }

  async send<Answer>(
    fields: Partial<Fields>,
    { began, stored }: { began: Partial<Fields>; stored: Partial<Fields> | null },
    save: Save<Fields, Answer>,
  ): Promise<Answer> {
    const earlier = this.unanswered;
    const sent: Sent<Fields> = { fields, began: this.beganBy(fields, began, stored), isUnderWay: true };
    this.unanswered = [...earlier, sent];
    try {
      const answer = await save(fields, sent.began).catch((error: unknown) => {
        if (refusalCause(error, CHANGED_ELSEWHERE) === null || earlier.length === 0) throw error;
        return sendBehind(earlier, fields, began, save);
      });
      this.unanswered = this.unanswered.slice(this.unanswered.indexOf(sent) + 1);
      return answer;
    } catch (error) {
      sent.isUnderWay = false;
      const isRefused = isServerRefusal(error);
      if (isRefused || earlier.some((each) => isSame(each.fields, fields))) {
        this.unanswered = this.unanswered.filter((each) => each !== sent);
      }
      // Read the stored data again, because it usually shows whether the save has arrived.
      if (!isRefused) void queryClient.invalidateQueries();
      throw error;
    }
  }
}

async function sendBehind<Fields extends object, Answer>(
  earlier: readonly Sent<Fields>[],
  fields: Partial<Fields>,
  began: Partial<Fields>,
  save: Save<Fields, Answer>,
): Promise<Answer> {
  for (const lost of earlier) {
    const hasArrived = await save(lost.fields, lost.began).then(
      () => true,
      () => false,
    );
    if (hasArrived) return save(fields, { ...began, ...only(lost.fields, namesOf(began)) });
  }
  return save(fields, began);
}
