/*
 * Requests the old address of each redirect row that the run recorded, and compares the answer
 * with the row's target. A row passes if the first answer leads to the target and the target
 * itself returns 200. Targets outside the site are not requested, so for them only the first half
 * is tested, and a note gives their number.
 */
import { isObject } from "../../../../common/json.js";
import { mapInParallel } from "../../../store/trust/map-in-parallel.js";
import { describeFetch, FETCHES_AT_ONCE } from "../guarded-fetch.js";
import {
  describeAnswer,
  fail,
  type LaunchCheck,
  type LaunchedSite,
  leadsTo,
  MAX_URLS,
  note,
  ok,
} from "./check-line.js";
import { recordedList } from "./recorded-list.js";

interface Redirect {
  from: string;
  to: string;
}

/** Checks that each old address leads to its new one with a single redirect. */
export const checkRedirectMap: LaunchCheck = async (site) => {
  const { run, scope } = site;
  // Entries without two strings are dropped here without a line of their own. A run without this
  // step gives an empty list, which passes.
  const rows = recordedList(run, "redirect-map", "redirects", isRedirect);
  if (rows.length === 0) return [ok("redirects", "no redirect rows to check.")];
  const checked = rows.slice(0, MAX_URLS).map(({ from, to }) => ({
    from: new URL(from, scope.origin).href,
    to: new URL(to, scope.origin).href,
  }));
  const faults = await mapInParallel(checked, FETCHES_AT_ONCE, (row) => faultOf(site, row));
  const failures = faults.flatMap((text) => (text === null ? [] : [fail("redirects", text)]));
  const passed = ok("redirects", `${checked.length} rows are one 301 to their target.`);
  // Rows whose old address is off the site are left out, because they already appear as failures.
  const outside = checked.filter(({ from, to }) => scope.onSite(from) && !scope.onSite(to)).length;
  return [
    ...(failures.length > 0 ? failures : [passed]),
    ...note(outside, `redirect targets are not on ${scope.domain} and were not fetched.`),
    ...note(rows.length - MAX_URLS, `more redirect rows were not checked (at most ${MAX_URLS}).`),
  ];
};

/**
 * Returns null if the row passes, otherwise the sentence for its failure line. Both addresses are
 * tested against the scope before they are requested, so other sites get no request.
 */
async function faultOf({ net, scope }: LaunchedSite, { from, to }: Redirect): Promise<string | null> {
  if (!scope.onSite(from)) return `${from} is not on ${scope.domain}; it was not checked.`;
  const first = await net.fetch(from);
  // If the answer is a 301 to another place, the message ends with just the expected address. For
  // a 302 or a 404 it also says that a 301 was expected.
  if (!leadsTo(first, to))
    return `${from} ${describeAnswer(first)}, not ${first.status === 301 && first.location ? "" : "a 301 to "}${to}.`;
  if (!scope.onSite(to)) return null;
  const second = await net.fetch(to);
  if (second.status === 200) return null;
  // The network follows no redirects, so a second hop shows up here as a 3xx status of the target.
  if (second.status >= 300 && second.status < 400) {
    const target = second.location ?? "nowhere";
    return `${from} → ${to} is a chain: ${to} ${describeFetch(second)} to ${target}.`;
  }
  return `${from} → ${to}, which ${describeFetch(second)}.`;
}

function isRedirect(value: unknown): value is Redirect {
  return isObject(value) && typeof value.from === "string" && typeof value.to === "string";
}
