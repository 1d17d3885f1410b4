import type { ListedEntry } from "../../../common/time/time-log.js";
import { withPeriod } from "../../../common/with-period.js";
import { RpcError, type RpcErrorCode } from "../../lib/rpc-error.js";

/** No usable response came for an entry. The tracker would accept it twice, so check there before sending it again. */
export class EntryLostError extends RpcError {
  override name = "EntryLostError";

  constructor(
    code: RpcErrorCode,
    sentence: string,
    readonly entry: ListedEntry,
    /** Whether the tracker was asked again a moment later, and didn't have the entry. */
    readonly isMissing: boolean,
    /** Whether the tracker may still be creating the entry. */
    readonly isPending: boolean,
  ) {
    super(code, sentence);
  }
}

/** A failure after which the tracker may have the entry anyway. */
export interface LostAnswer {
  tracker: string;
  /** Why the request failed. The user reads this if the tracker doesn't have the entry. */
  reason: string;
  code: RpcErrorCode;
  entry: ListedEntry;
  /** Whether the tracker did respond. Its reason is then shown to the user. */
  hasAnswered?: boolean;
  isPending?: boolean;
}

/** Returns the entry's id if the tracker has it after all. Otherwise throws. */
export async function findOrFail<Id>(
  { tracker, reason, code, entry, hasAnswered, isPending = false }: LostAnswer,
  find: (entry: ListedEntry) => Promise<Id | null>,
): Promise<Id> {
  const id = await find(entry).catch(() => undefined);
  if (id) return id;
  const isMissing = id === null;
  const unsureText = hasAnswered
    ? `${withPeriod(reason)} The entry may be there all the same.`
    : `${tracker} did not answer, so the entry may be there already`;
  const sentence = isMissing ? reason : unsureText;
  throw new EntryLostError(code, sentence, entry, isMissing, isPending);
}
