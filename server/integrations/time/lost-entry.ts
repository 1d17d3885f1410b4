import type { ListedEntry } from "../../../common/time/time-log.js";
import { RpcError, type RpcErrorCode } from "../../lib/rpc-error.js";

/** The tracker takes the same entry twice, so nobody may send it again without having looked. */
export class EntryLostError extends RpcError {
  override name = "EntryLostError";

  constructor(
    code: RpcErrorCode,
    sentence: string,
    readonly entry: ListedEntry,
    /** It was not there a moment later, but may still come. */
    readonly isMissing: boolean,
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
}

/** Gives the entry's id when the tracker has it after all, else fails. */
export async function findOrFail<Id>(
  { tracker, reason, code, entry }: LostAnswer,
  find: (entry: ListedEntry) => Promise<Id | null>,
): Promise<Id> {
  const id = await find(entry).catch(() => undefined);
  if (id) return id;
  const isMissing = id === null;
  const sentence = isMissing ? reason : `${tracker} did not answer, so the entry may be there already`;
  throw new EntryLostError(code, sentence, entry, isMissing);
}

/** Whether the tracker has an entry whose answer got lost. Fails when it does not say. */
export async function hasEntry(entry: ListedEntry): Promise<boolean> {
  if (entry.tracker === "clockify") {
    const [{ findClockifyEntry }, { readTimeConfig }] = await Promise.all([
      import("./clockify.js"),
      import("./time-settings.js"),
    ]);
    const apiKey = (await readTimeConfig()).stored.clockifyApiKey?.trim() ?? "";
    return (await findClockifyEntry(apiKey, entry)) !== null;
  }
  const [{ findTimelog }, { getTeamworkConfig }] = await Promise.all([
    import("../teamwork/log-time.js"),
    import("../teamwork/teamwork-client.js"),
  ]);
  const site = await getTeamworkConfig();
  if (!site) throw new Error("Teamwork not configured");
  return (await findTimelog(site, entry)) !== null;
}
