import { ownValue } from "../../../common/json.js";
import type { BrainLoadKind, BrainLoadProfile } from "../../../common/records/brain-load.js";
import { isFreeMailDomain } from "../../lib/free-mail.js";
import { wait } from "../../lib/wait.js";
import { isRefusal } from "../../store/cloud/cloud-error.js";
import { mapInParallel } from "../../store/trust/map-in-parallel.js";
import type { BrainLoadClient } from "./brain-load-client.js";
import { type BrainLoadItem, isOfDomains, type SourceFailure } from "./item.js";
import { findDocuments, findMeetingNotes, readDocumentItem, sourceFailure } from "./sources/drive-source.js";
import { type BlockedCheck, gmailSource } from "./sources/mail-source.js";
import type { SourceServices } from "./sources/source-services.js";
import type { Retries } from "./state.js";
import { sinceOf, type Watermarks } from "./watermarks.js";

export type SkipReason =
  "unsupported-type" | "bulk" | "no-client-domain" | "failed-permanent" | "blocked" | "already-processed";

export interface Gathered {
  /** All items that were found, including skipped ones. */
  found: BrainLoadItem[];
  toProcess: BrainLoadItem[];
  skipped: { item: BrainLoadItem; reason: SkipReason }[];
  /** Items that are left for a later run. */
  overCap: BrainLoadItem[];
  failures: SourceFailure[];
}

export interface GatherServices extends SourceServices {
  client: Pick<BrainLoadClient, "checkItems">;
  checkRetryMs?: number;
  /** Called before each item. Rejects if the run must stop. */
  beforeItem?: () => Promise<void>;
}

export interface GatherOptions {
  watermarks: Watermarks;
  retries: Retries;
  /** Whether to read the texts of mails. An estimate only needs their sizes. */
  readsMail: boolean;
}

export const MAX_ATTEMPTS = 3;
const CHECK_RETRY_MS = 5_000;
const CHECK_SIZE = 500;
const GROUP_SIZE = 20;
const DOWNLOADS_AT_ONCE = 4;

/** The team cloud didn't answer which items it knows. `cause` has the reason. */
export class CheckFailedError extends Error {
  override name = "CheckFailedError";

  constructor(cause: unknown) {
    super("The brain did not answer a check.", { cause });
  }
}

/** Checks whether an item has failed too often in this version. It is then skipped until it changes. */
export function isGivenUp(retries: Retries, key: string, version: string | undefined): boolean {
  const record = ownValue(retries, key);
  if (!record || record.attempts < MAX_ATTEMPTS) return false;
  return record.version === undefined || version === undefined || record.version === version;
}

/** Finds what changed since the last run, and reads as much of it as one run may process. */
export async function gatherItems(
  profile: BrainLoadProfile,
  options: GatherOptions,
  services: GatherServices,
): Promise<Gathered> {
  const { retries, readsMail } = options;
  const { signal } = services;
  const mail = gmailSource(services);
  // Ignore the domains of mail providers, which older setups may contain. They would match everybody's private mails.
  const domains = profile.domains.filter((domain) => !isFreeMailDomain(domain));
  const sources = { profile, domains, watermarks: options.watermarks };
  const { items: found, failures } = await discover(sources, mail.headers, services);
  const result: Gathered = { found, toProcess: [], skipped: [], overCap: [], failures };
  const check = checkOf(profile, services);

  /** Returns the items that still have to be processed. Adds the others to `skipped`. */
  async function filterItems(items: readonly BrainLoadItem[]): Promise<BrainLoadItem[]> {
    const skip = (item: BrainLoadItem, reason: SkipReason) => void result.skipped.push({ item, reason });
    const kept = items.filter((item) => {
      const reason =
        skipReason(item, domains) ?? (isGivenUp(retries, item.key, item.version) ? "failed-permanent" : null);
      if (reason) skip(item, reason);
      return !reason;
    });
    const { done, blocked } = await check(kept.map(({ key, version }) => ({ sourceKey: key, version })));
    return kept.filter((item) => {
      if (blocked.has(item.key)) skip(item, "blocked");
      else if (done.has(item.key)) skip(item, "already-processed");
      else return true;
      return false;
    });
  }

  const isDocument = ({ unread }: BrainLoadItem) => unread?.source === "drive";
  // Skip documents that have failed too often and haven't changed since. All other checks need the text, which isn't
  // read yet.
  const waiting: BrainLoadItem[] = [];
  for (const item of found.filter(isDocument)) {
    const isSameChange = ownValue(retries, item.key)?.version === item.version;
    if (isSameChange && isGivenUp(retries, item.key, item.version)) {
      result.skipped.push({ item, reason: "failed-permanent" });
    } else waiting.push(item);
  }
  waiting.push(...(await filterItems(found.filter((item) => !isDocument(item)))));
  const queue = inOrder(waiting, retries);

  const looked = new Map<string, BrainLoadItem | null>();
  let isGoogleOut = false;

  function fail(failure: SourceFailure): void {
    result.failures.push(failure);
    if (failure.reason === "rate-limited") isGoogleOut = true;
  }

  /** Reads the next documents in a group, so that one request can check which of them the brain already knows. */
  async function readAhead(start: number): Promise<void> {
    const group = queue.slice(start).filter((item) => isDocument(item) && !looked.has(item.key));
    const read: BrainLoadItem[] = [];
    await mapInParallel(group.slice(0, GROUP_SIZE), DOWNLOADS_AT_ONCE, async (item) => {
      if (isGoogleOut || item.unread?.source !== "drive") return;
      const answer = await readDocumentItem(item, item.unread.file, services);
      looked.set(item.key, null);
      if ("error" in answer) fail(answer);
      else read.push(answer);
    });
    for (const item of await filterItems(read)) looked.set(item.key, item);
  }

  const blockedCheck: BlockedCheck = async (keys) =>
    (await check(keys.map((sourceKey) => ({ sourceKey, version: "" })))).blocked;

  for (const [index, item] of queue.entries()) {
    signal?.throwIfAborted();
    await services.beforeItem?.();
    const isFull = () => result.toProcess.length >= profile.itemCap;
    if (isDocument(item) && !looked.has(item.key) && !isFull() && !isGoogleOut) await readAhead(index);
    const known = looked.get(item.key);
    // Reading the document failed, or `filterItems` has skipped it.
    if (known === null) continue;
    if (isFull() || (isDocument(item) && !known)) result.overCap.push(item);
    else if (known) result.toProcess.push(known);
    else if (!readsMail || item.unread?.source !== "mail") result.toProcess.push(item);
    else if (isGoogleOut) result.overCap.push(item);
    else {
      const answer = await mail.read(item, item.unread, domains, blockedCheck);
      if ("error" in answer) fail(answer);
      else if (answer.bulk) result.skipped.push({ item: answer, reason: "bulk" });
      else result.toProcess.push(answer);
    }
  }
  return result;
}

type Headers = ReturnType<typeof gmailSource>["headers"];

/**
 * Returns all items that have changed, without their texts. If one kind of source can't be searched, still searches the
 * others.
 */
async function discover(
  { profile, domains, watermarks }: { profile: BrainLoadProfile; domains: string[]; watermarks: Watermarks },
  headers: Headers,
  services: GatherServices,
): Promise<{ items: BrainLoadItem[]; failures: SourceFailure[] }> {
  const { sources } = profile;
  const items = new Map<string, BrainLoadItem>();
  const failures: SourceFailure[] = [];
  const find = async (
    kind: BrainLoadKind,
    search: (since: number) => Promise<{ items: BrainLoadItem[]; failures?: SourceFailure[] }>,
  ) => {
    try {
      // Throw now if there is no Google account, so that the whole source counts as failed, and not each of its items.
      await services.token();
      const found = await search(sinceOf(watermarks, profile, kind));
      failures.push(...(found.failures ?? []));
      // Add each item only once, because meeting notes may also be in one of the chosen folders.
      for (const item of found.items) if (!items.has(item.key)) items.set(item.key, item);
    } catch (error) {
      services.signal?.throwIfAborted();
      failures.push(sourceFailure(kind, error));
    }
  };
  if (sources.geminiNotes.enabled) {
    await find("gemini", async (since) => ({
      items: await findMeetingNotes(sources.geminiNotes, since, services),
    }));
  }
  if (sources.drive.folderIds.length + sources.drive.fileIds.length > 0) {
    await find("drive", (since) => findDocuments(sources.drive, since, services));
  }
  if (domains.length > 0) await find("gmail", (since) => headers(domains, sources.gmail, since));
  return { items: [...items.values()], failures };
}

function skipReason(
  { unsupported, kind, bulk, participants }: BrainLoadItem,
  domains: readonly string[],
): SkipReason | null {
  if (unsupported) return "unsupported-type";
  if (kind === "drive") return null;
  if (bulk) return "bulk";
  return participants.some((address) => isOfDomains(address, domains)) ? null : "no-client-domain";
}

/** Sorts items that failed before to the start, then the oldest first. */
function inOrder(items: readonly BrainLoadItem[], retries: Retries): BrainLoadItem[] {
  const rank = ({ key }: BrainLoadItem) => (ownValue(retries, key) ? 0 : 1);
  return items.toSorted((a, b) => rank(a) - rank(b) || a.modifiedAt - b.modifiedAt);
}

type Check = (
  items: readonly { sourceKey: string; version: string }[],
) => Promise<{ done: Set<string>; blocked: Set<string> }>;

/**
 * Returns a function that asks the team cloud which items it knows. It asks once more if the cloud doesn't answer or is
 * busy.
 */
function checkOf({ clientSlug, saveTo }: BrainLoadProfile, services: GatherServices): Check {
  const { client, checkRetryMs = CHECK_RETRY_MS } = services;
  return async (items) => {
    const known = { done: new Set<string>(), blocked: new Set<string>() };
    if (clientSlug === "") return known;
    for (let start = 0; start < items.length; start += CHECK_SIZE) {
      const ask = () => client.checkItems(clientSlug, saveTo, items.slice(start, start + CHECK_SIZE));
      const answer = await ask()
        .catch(async (error: unknown) => {
          if (isRefusal(error) && error.status < 500 && error.status !== 429) throw error;
          await wait(checkRetryMs);
          return ask();
        })
        .catch((error: unknown) => {
          throw new CheckFailedError(error);
        });
      for (const key of answer.done) known.done.add(key);
      for (const key of answer.blocked) known.blocked.add(key);
    }
    return known;
  };
}
