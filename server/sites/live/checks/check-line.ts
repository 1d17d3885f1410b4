import type { DeployRun } from "../../../../common/deploy/records.js";
import { describeFetch, type FetchResult, type LiveNet } from "../guarded-fetch.js";
import type { SiteScope } from "../site-scope.js";

export interface CheckLine {
  isFailure: boolean;
  text: string;
}

/** One thing that is looked at, on the live site. */
export type LaunchCheck = (site: LaunchedSite) => Promise<CheckLine[]>;

export interface LaunchedSite {
  net: LiveNet;
  scope: SiteScope;
  run: DeployRun;
}

/** Of pages, redirects and earlier addresses, each. */
export const MAX_URLS = 500;

export const ok = (check: string, text: string): CheckLine => ({
  isFailure: false,
  text: `ok ${check}: ${text}`,
});
export const fail = (check: string, text: string): CheckLine => ({
  isFailure: true,
  text: `FAIL ${check}: ${text}`,
});
/** Of what was not looked at; nothing when that is nothing. */
export const note = (count: number, text: string): CheckLine[] =>
  count > 0 ? [{ isFailure: false, text: `${count} ${text}` }] : [];

/** What an answer was, and where it leads. */
export function answerOf(answer: FetchResult): string {
  return `${describeFetch(answer)}${answer.location === null ? "" : ` to ${answer.location}`}`;
}

export function leadsTo({ status, location }: FetchResult, ...places: string[]): boolean {
  return status === 301 && location !== null && places.map(asSent).includes(asSent(location));
}

/** Hosts write other letters than Latin ones in several ways that are one address. */
function asSent(address: string): string {
  return new URL(address).href.replace(/%[0-9a-f]{2}/gi, (code) => code.toUpperCase());
}
