/*
 * Decides whether the domain has moved, by comparing its current addresses with those of the new
 * host and those recorded by the baseline step. `dnsResolveCheck` finds the name of the new host
 * and passes it to `compareDns`, which works without it if it has to.
 */
import type { DeployRun } from "../../../../common/deploy/records.js";
import type { MachineStepRunner, StepResult } from "../../deploy/machine-step.js";
import { findWordpressSite } from "../../wordpress/wordpress-sites.js";
import { type LiveNet, withLiveNet } from "../guarded-fetch.js";
import { recordedList } from "./recorded-list.js";

/** Checks if the domain points to the new host yet. */
export const dnsResolveCheck: MachineStepRunner = async ({ run, site, config, signal }) => {
  const install = site.wpSiteId ? await findWordpressSite(config, site.wpSiteId) : null;
  const url = install?.siteUrl;
  // Null if no install is linked or its URL can't be parsed; the recorded addresses then decide
  // alone.
  const newHost = url && URL.canParse(url) ? new URL(url).hostname : null;
  return withLiveNet(signal, (net) => compareDns(run, newHost, net));
};

const isText = (value: unknown): value is string => typeof value === "string";

export async function compareDns(
  run: DeployRun,
  newHost: string | null,
  net: Pick<LiveNet, "resolve">,
): Promise<StepResult> {
  const { domain } = run;
  const failed = (output: string): StepResult => ({ ok: false, output });
  const now = (await net.resolve(domain)).sort();
  if (now.length === 0)
    return failed(`${domain} does not resolve yet. Public DNS returns no A or AAAA records.`);
  const addresses = now.join(", ");
  const before = recordedList(run, "baseline", "dnsBefore", isText).sort();
  // Both lists are sorted, so the order in which DNS returns addresses doesn't matter.
  const isUnchanged = before.length > 0 && before.join() === now.join();
  const stillOld = `The domain still resolves to the old host (${addresses}).`;

  // If the new host has the domain's own name, both lookups would agree and prove nothing.
  if (newHost && newHost.toLowerCase() !== domain.toLowerCase()) {
    const target = (await net.resolve(newHost)).sort();
    const shared = now.filter((address) => target.includes(address));
    // One shared address is enough. This comes before `isUnchanged`, so a domain that pointed to
    // the new host all along passes.
    if (shared.length > 0) {
      const output = `${domain} resolves to ${shared.join(", ")}, an address of the new host ${newHost}.`;
      return { ok: true, output };
    }
    if (isUnchanged) return failed(stillOld);
    const newAddresses = target.join(", ") || "no address";
    return failed(
      `${domain} resolves to ${addresses}; the new host ${newHost} is at ${newAddresses}. DNS points at another host, or has not propagated yet.`,
    );
  }
  if (before.length === 0)
    return failed("The new host could not be compared. Skip with a reason after checking by hand.");
  if (isUnchanged) return failed(stillOld);
  // Without a host to compare, any change counts as the move: 9 before and 1 now passes.
  const output = `${domain} resolves to ${addresses}; before the switch it resolved to ${before.join(", ")}.`;
  return { ok: true, output };
}
