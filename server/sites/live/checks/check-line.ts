import type { DeployRun } from "../../../../common/deploy/records.js";
import { describeFetch, type FetchResult, type LiveNet } from "../guarded-fetch.js";
import type { SiteScope } from "../site-scope.js";

export interface CheckLine {
  isFailure: boolean;
  text: string;
}

/** Checks one aspect of the live site. */
export type LaunchCheck = (site: LaunchedSite) => Promise<CheckLine[]>;

export interface LaunchedSite {
  net: LiveNet;
  scope: SiteScope;
  run: DeployRun;
}

/**
 * The limit for each of these lists: the site's pages, its redirects, and the addresses that it had on its old host.
 */
export const MAX_URLS = 500;

export const ok = (check: string, text: string): CheckLine => ({
  isFailure: false,
  text: `ok ${check}: ${text}`,
});
export const fail = (check: string, text: string): CheckLine => ({
  isFailure: true,
  text: `FAIL ${check}: ${text}`,
});
/** Returns a line about things that weren't checked. Empty if there are none. */
export const note = (count: number, text: string): CheckLine[] =>
  count > 0 ? [{ isFailure: false, text: `${count} ${text}` }] : [];

/** Describes the status of an answer and where it redirects to. */
export function describeAnswer(answer: FetchResult): string {
  return `${describeFetch(answer)}${answer.location === null ? "" : ` to ${answer.location}`}`;
}

export function leadsTo({ status, location }: FetchResult, ...targets: string[]): boolean {
  return (
    status === 301 && location !== null && targets.map(normalizeAddress).includes(normalizeAddress(location))
  );
}

/** Makes addresses comparable, because hosts encode non-Latin letters in different ways. */
function normalizeAddress(address: string): string {
  return new URL(address).href.replace(/%[0-9a-f]{2}/gi, (code) => code.toUpperCase());
}
