import { type JsonObject, textOf } from "../../../common/json.js";
import { errorSentence } from "../../kit/error-sentence.js";
import { longCall, type RpcOutputs, rpc, server } from "../../kit/rpc.js";
import { showToast } from "../../kit/toast-store.js";
import { pageCache } from "../../shell/page-cache.js";
import { runOnceAtATime, useIsUnderWay } from "../../shell/under-way.js";

export type AdsAccount = RpcOutputs["ads"]["accounts"]["accounts"][number];

/** A Google Ads account, and which of the signed-in Google users can reach it. */
export interface AdsAccountChoice {
  /** Empty until the user chooses an account. */
  id: string;
  name: string;
  authUser: number;
}

export const NO_ACCOUNT: AdsAccountChoice = { id: "", name: "", authUser: 0 };

/** Reads the account from the request of an earlier run. */
export function accountOf({ accountId, accountName, authUser }: JsonObject): AdsAccountChoice {
  return { id: textOf(accountId), name: textOf(accountName), authUser: Number(authUser) || 0 };
}

/**
 * The options of both queries. They never load the lists again by themselves, because an agent needs minutes to read
 * them.
 */
const KEPT = { trpc: longCall, staleTime: Number.POSITIVE_INFINITY, retry: false };
const LAST_READ = { refresh: false };

const reading = (authUser: number) => `ads accounts ${authUser}`;

export function useAdsAccounts(authUser: number) {
  const identities = rpc.ads.identities.useQuery(LAST_READ, KEPT);
  const accounts = rpc.ads.accounts.useQuery({ ...LAST_READ, authUser }, KEPT);
  const isRefreshing = useIsUnderWay(reading(authUser));
  return {
    identities: identities.data?.identities ?? [],
    accounts: accounts.data?.accounts ?? [],
    isReading: isRefreshing || accounts.isPending,
    isSignedOut: identities.data?.signedOut === true || accounts.data?.signedOut === true,
    readAt: accounts.data?.readAt ?? "",
    problem: accounts.data?.error ?? (accounts.error ? errorSentence(accounts.error) : undefined),
  };
}

/** Reads the signed-in Google users and the accounts again, even if the form is closed in the meantime. */
export function refreshAdsAccounts(authUser: number): Promise<unknown> {
  const { identities, accounts } = pageCache.ads;
  return runOnceAtATime(reading(authUser), async () => {
    await Promise.all([identities.cancel(), accounts.cancel()]);
    const readIdentities = async () =>
      identities.setData(LAST_READ, await server.ads.identities.query({ refresh: true }, longCall));
    const readAccounts = async () =>
      accounts.setData(
        { ...LAST_READ, authUser },
        await server.ads.accounts.query({ refresh: true, authUser }, longCall),
      );
    try {
      await Promise.all([readIdentities(), readAccounts()]);
    } catch (error) {
      showToast(errorSentence(error), "error");
    }
  });
}
