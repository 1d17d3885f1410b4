import { CHANGED_ELSEWHERE } from "../../../common/changed-elsewhere.js";
import { refusalCause } from "../refusal-cause.js";
import { queryClient } from "../rpc.js";
import { isServerRefusal } from "../rpc-links.js";
import { isSame, namesOf, only } from "./typed-fields.js";

/** Sends fields, with what each of them held when its editing began. */
type Save<Fields, Answer> = (fields: Partial<Fields>, began: Partial<Fields>) => Promise<Answer>;

interface Sent<Fields> {
  fields: Partial<Fields>;
  began: Partial<Fields>;
  isUnderWay: boolean;
}

/**
 * Sends what somebody types, for all that keep it until it is stored. A save may have arrived though its answer got lost,
 * as when the computer sleeps. What was typed since would then be refused as a change from elsewhere, and shown beside
 * the user's own words. So the lost save is sent once more: where it has arrived that changes nothing, and the newer one
 * goes on from it. What somebody else has changed is still refused.
 */
export class TypedSender<Fields extends object> {
  private unanswered: readonly Sent<Fields>[] = [];

  /** What may be stored although no answer has said so. The newest is the last. */
  get unsure(): Partial<Fields>[] {
    return this.unanswered.map(({ fields }) => fields);
  }

  /** Goes on with what the page before this one was unsure of. */
  resume(unsure: readonly Partial<Fields>[], began: Partial<Fields>): void {
    this.unanswered = unsure.map((fields) => ({ fields, began, isUnderWay: false }));
  }

  /** What the server will hold when these fields arrive. `stored`: as it was last read. */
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
    // What was put back to the old value is a change to what may be stored by now.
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
      // What is stored by now tells most of it.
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
