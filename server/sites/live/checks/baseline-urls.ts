/*
 * Fetches the addresses that were recorded before the switch and reports those that no longer
 * work. The list comes from the data of the run's `baseline` step. `checkBaseline` sorts out
 * entries that aren't on the site, and `faultOf` judges the rest in parallel, with null for an
 * address that works.
 */
import { isObject } from "../../../../common/json.js";
import { mapInParallel } from "../../../store/trust/map-in-parallel.js";
import { describeFetch, FETCHES_AT_ONCE } from "../guarded-fetch.js";
import {
  describeAnswer,
  fail,
  type LaunchCheck,
  type LaunchedSite,
  MAX_URLS,
  note,
  ok,
} from "./check-line.js";
import { recordedList } from "./recorded-list.js";

interface RecordedUrl {
  url: string;
  /** The HTTP status before the domain moved to the new host. 0 if there was no answer. */
  status: number;
}

/** Checks that the addresses that the site had on its old host still work. */
export const checkBaseline: LaunchCheck = async (site) => {
  const { run, scope } = site;
  const recorded = recordedList(run, "baseline", "urls", isRecordedUrl);
  const offSite = recorded.filter(({ url }) => !scope.onSite(url));
  const own = recorded.filter(({ url }) => scope.onSite(url));
  // The limit applies after the split, so entries of other sites don't use it up. Of 620 own URLs,
  // 500 are fetched and the note counts 120.
  const checked = own.slice(0, MAX_URLS);
  const faults = await mapInParallel(checked, FETCHES_AT_ONCE, (entry) => faultOf(site, entry));
  const failures = [
    ...offSite.map(({ url }) => fail("baseline", `${url} is not on ${scope.domain}; it was not checked.`)),
    ...faults.flatMap((text) => (text === null ? [] : [fail("baseline", text)])),
  ];
  const passed = ok("baseline", `${checked.length} URLs return 200 or a 301 to a 200.`);
  return [
    ...(failures.length > 0 ? failures : [passed]),
    ...note(own.length - MAX_URLS, `more baseline URLs were not checked (at most ${MAX_URLS}).`),
  ];
};

async function faultOf(
  { net, scope }: LaunchedSite,
  { url, status: before }: RecordedUrl,
): Promise<string | null> {
  // The old status only explains a failure and never excuses it: a 404 that was a 404 before still
  // fails. A recorded 0 reads as "no answer".
  const wasFine = before >= 200 && before < 400;
  const suffix = wasFine ? "" : ` (was ${before || "no answer"} before the switch)`;
  const answer = await net.fetch(url);
  const { status, location } = answer;
  if (status === 200) return null;
  if (status !== 301 || location === null) return `${url} ${describeAnswer(answer)}${suffix}.`;
  if (!scope.onSite(location)) return `${url} 301 to ${location}, which is not on ${scope.domain}${suffix}.`;
  // One redirect is followed at most. If the target answers with another 301, that is a fault.
  const second = await net.fetch(location);
  return second.status === 200 ? null : `${url} 301 to ${location}, which ${describeFetch(second)}${suffix}.`;
}

function isRecordedUrl(value: unknown): value is RecordedUrl {
  return isObject(value) && typeof value.url === "string" && typeof value.status === "number";
}
