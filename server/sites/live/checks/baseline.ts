/*
 * Reads the site's sitemaps, fetches the listed URLs and keeps their statuses together with the
 * current DNS addresses. `baselineStep` supplies the network and `recordBaseline` does the work.
 * It has to run while the domain still points to the old host, because later checks take its data
 * as the state before the move.
 */
import { mapInParallel } from "../../../store/trust/map-in-parallel.js";
import type { MachineStep, MachineStepRunner, StepResult } from "../../deploy/machine-step.js";
import { FETCHES_AT_ONCE, type LiveNet, withLiveNet } from "../guarded-fetch.js";
import { siteScope } from "../site-scope.js";
import { readSitemaps } from "../sitemaps.js";
import { MAX_URLS, note } from "./check-line.js";

/** Records how the site answers before its domain moves to the new host, so that later checks can compare. */
export const baselineStep: MachineStepRunner = ({ run, signal }) =>
  withLiveNet(signal, (net) => recordBaseline(run, net));

export async function recordBaseline(run: MachineStep["run"], net: LiveNet): Promise<StepResult> {
  const scope = siteScope(run);
  const { domain } = run;
  const dnsBefore = (await net.resolve(domain)).sort();
  const dnsLine =
    dnsBefore.length > 0 ? `${domain} resolves to ${dnsBefore.join(", ")}.` : `${domain} does not resolve.`;
  const { source, urls, tried, offSite, unreadChildren } = await readSitemaps(net, scope);
  const offSiteLines = [
    ...offSite.slice(0, MAX_URLS).map((url) => `${url} is not on ${domain}; not recorded.`),
    ...note(offSite.length - MAX_URLS, `more are not on ${domain}.`).map(({ text }) => text),
  ];
  // Without URLs there is nothing to compare with later, so the step fails and returns no data,
  // not even the addresses.
  if (source === null || urls.length === 0) {
    const nothing = "No sitemap with URLs on the site was found:";
    return { ok: false, output: [nothing, ...tried, ...offSiteLines, dnsLine].join("\n") };
  }
  // A URL that doesn't answer is recorded too, with status 0.
  const recorded = await mapInParallel(urls.slice(0, MAX_URLS), FETCHES_AT_ONCE, async (url) => ({
    url,
    status: (await net.fetch(url)).status,
  }));
  const output = [
    `Read ${source}: ${recorded.length} URLs recorded.`,
    `Status: ${statusCounts(recorded.map(({ status }) => status))}.`,
    dnsLine,
    ...offSiteLines,
    ...note(urls.length - MAX_URLS, `more URLs were not checked (at most ${MAX_URLS}).`).map(
      ({ text }) => text,
    ),
    ...note(unreadChildren, "more child sitemaps were not read.").map(({ text }) => text),
  ];
  // `checkBaseline` and `compareDns` look up `urls` and `dnsBefore` by these names, so rename them
  // there too.
  return { ok: true, output: output.join("\n"), data: { urls: recorded, dnsBefore } };
}

function statusCounts(statuses: readonly number[]): string {
  const counts = new Map<number, number>();
  for (const status of statuses) counts.set(status, (counts.get(status) ?? 0) + 1);
  // Sorts by number, which puts 0 first: the statuses 200, 0, 200 become "no answer × 1, 200 × 2".
  return [...counts]
    .sort(([one], [other]) => one - other)
    .map(([status, count]) => `${status || "no answer"} × ${count}`)
    .join(", ");
}
