import type { ListedEntry } from "../../../common/time/time-log.js";
import { withPeriod } from "../../../common/with-period.js";
import { RpcError, type RpcErrorCode } from "../../lib/rpc-error.js";

/** The tracker takes the same entry twice, so nobody may send it again without having looked. */
export class EntryLostError extends RpcError {
  override name = "EntryLostError";

  constructor(
    code: RpcErrorCode,
    sentence: string,
    readonly entry: ListedEntry,
    /** It was not there a moment later. */
    readonly isMissing: boolean,
    /** The tracker may still be taking it. */
    readonly isPending: boolean,
  ) {
    super(code, sentence);
  }
}

/** What is known of a failure after which the tracker may have the entry all the same. */
export interface LostAnswer {
  tracker: string;
  /** Why the request failed, for when the entry is not there. */
  reason: string;
  code: RpcErrorCode;
  entry: ListedEntry;
  /** It has said something, which tells more than that nobody knows. */
  hasAnswered?: boolean;
  isPending?: boolean;
}

/** Gives the entry's id when the tracker has it after all, else fails. */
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
