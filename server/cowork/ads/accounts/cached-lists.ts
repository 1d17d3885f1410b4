import { join } from "node:path";
import { errorMessage } from "../../../lib/log.js";
import { readJsonFile, writeJsonFile } from "../../../store/json-file.js";
import { getAdsDir } from "../../../store/paths.js";
import { isSigningIn } from "../sign-in-window.js";
import { type AdsAccount, fetchAccounts } from "./accounts.js";
import { fetchIdentities, type GoogleIdentity } from "./identities.js";
import { isSignedOutError, SIGNED_OUT_MESSAGE } from "./reading.js";

interface ListState {
  /** ISO time of the last successful read. Empty if there was none. */
  readAt: string;
  cached: boolean;
  signedOut: boolean;
  /** Why the list couldn't be read. The entries are then from the last successful read. */
  error?: string;
}

interface Reading<Entry> {
  entries: Entry[];
  state: ListState;
}

type Fetched<Entry> = { entries: Entry[]; error?: string | undefined };

interface Cache {
  readAt?: unknown;
  [key: string]: unknown;
}

/** Caches a list on disk, because reading it takes minutes. */
class CachedList<Entry> {
  /** The reads in progress, by file. Windows that ask for the same list share one read. */
  private readonly underWay = new Map<string, Promise<Reading<Entry>>>();

  constructor(
    /** The property that holds the entries in the cache file. */
    private readonly key: string,
    private readonly fetch: (authUser: number) => Promise<Fetched<Entry>>,
  ) {}

  async read(file: string, refresh: boolean, authUser = 0): Promise<Reading<Entry>> {
    const path = join(getAdsDir(), file);
    if (!refresh) {
      const kept = await this.lastRead(path);
      if (kept.entries.length > 0) return kept;
      // Don't read the list now, because that would close the window in which the user is signing in.
      if (await isSigningIn()) return withError(kept, SIGNED_OUT_MESSAGE);
    }
    const running = this.underWay.get(path);
    if (running) return running;
    const reading = this.readAnew(path, authUser).finally(() => this.underWay.delete(path));
    this.underWay.set(path, reading);
    return reading;
  }

  private async readAnew(path: string, authUser: number): Promise<Reading<Entry>> {
    const { entries, error } = await this.fetch(authUser).catch((failure: unknown) => {
      return { entries: [], error: errorMessage(failure) };
    });
    if (error !== undefined) return withError(await this.lastRead(path), error);
    const readAt = new Date().toISOString();
    await writeJsonFile(path, { [this.key]: entries, readAt }, { flush: false });
    return { entries, state: { readAt, cached: false, signedOut: false } };
  }

  private async lastRead(path: string): Promise<Reading<Entry>> {
    const cache = await readJsonFile<Cache>(path);
    const entries = cache?.[this.key];
    const readAt = typeof cache?.readAt === "string" ? cache.readAt : "";
    return {
      entries: Array.isArray(entries) ? entries : [],
      state: { readAt, cached: true, signedOut: false },
    };
  }
}

function withError<Entry>({ entries, state }: Reading<Entry>, error: string): Reading<Entry> {
  return { entries, state: { ...state, signedOut: isSignedOutError(error), error } };
}

const adsAccounts = new CachedList<AdsAccount>("accounts", async (authUser) => {
  const { accounts, error } = await fetchAccounts(authUser);
  return { entries: accounts, error };
});

const googleIdentities = new CachedList<GoogleIdentity>("identities", async () => {
  const { identities, error } = await fetchIdentities();
  return { entries: identities, error };
});

export async function listAccounts({ refresh = false, authUser = 0 } = {}) {
  const file = authUser === 0 ? "accounts.json" : `accounts-${authUser}.json`;
  const { entries, state } = await adsAccounts.read(file, refresh, authUser);
  return { accounts: entries, authUser, ...state };
}

export async function listIdentities({ refresh = false } = {}) {
  const { entries, state } = await googleIdentities.read("identities.json", refresh);
  return { identities: entries, ...state };
}
