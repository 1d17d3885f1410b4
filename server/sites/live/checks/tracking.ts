/*
 * Fetches the home page once and searches its text for the tag ids in the run's options. The step
 * fails if the page doesn't return 200 or if at least one id is missing.
 */
import type { DeployRun } from "../../../../common/deploy/records.js";
import type { MachineStepRunner, StepResult } from "../../deploy/machine-step.js";
import { describeFetch, type LiveNet, withLiveNet } from "../guarded-fetch.js";
import { fetchOnSite, siteScope } from "../site-scope.js";

export const trackingStep: MachineStepRunner = ({ run, signal }) =>
  withLiveNet(signal, (net) => checkTracking(run, net));

/** Checks if the live home page has the tags that count visits. */
export async function checkTracking(run: DeployRun, net: LiveNet): Promise<StepResult> {
  const { tagIds } = run.options;
  // Nothing is requested in this case.
  if (tagIds.length === 0) return { ok: true, output: "No tag ids to check." };
  const scope = siteScope(run);
  const answer = await fetchOnSite(net, scope, scope.home, { body: true });
  if (answer.status !== 200) {
    const output = `${scope.home} ${describeFetch(answer)}; the tags could not be checked.`;
    return { ok: false, output };
  }
  // This is a case-sensitive search in the page's source as sent. An id that only a script adds
  // later in the browser isn't found.
  const found = tagIds.filter((id) => answer.body.includes(id));
  const missing = tagIds.filter((id) => !found.includes(id));
  const lines = [
    ...(found.length > 0 ? [`Found on ${scope.home}: ${found.join(", ")}.`] : []),
    ...(missing.length > 0 ? [`Missing on ${scope.home}: ${missing.join(", ")}.`] : []),
  ];
  // One missing id is enough to fail. If one of two ids is found, the output has both lines.
  return { ok: missing.length === 0, output: lines.join("\n") };
}
