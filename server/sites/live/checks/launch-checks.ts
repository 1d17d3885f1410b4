/*
 * Runs a fixed list of checks against a deployed site over the network and joins their lines into
 * one step result. The home page is fetched first, and if it gives no answer the step ends there
 * with a single line. Otherwise the checks share one network, scope and run, and return lines that
 * are marked as failures or not. The step succeeds only if none of these lines is a failure.
 */
import type { DeployRun } from "../../../../common/deploy/records.js";
import type { MachineStepRunner, StepResult } from "../../deploy/machine-step.js";
import { describeFetch, type LiveNet, withLiveNet } from "../guarded-fetch.js";
import { siteScope } from "../site-scope.js";
import { checkPermanentRedirects, checkWwwRedirects } from "./address-redirects.js";
import { checkBaseline } from "./baseline-urls.js";
import { certificateFault, checkCertificate } from "./certificate.js";
import { type CheckLine, fail, type LaunchCheck, ok } from "./check-line.js";
import { checkPages } from "./pages.js";
import { checkRedirectMap } from "./redirect-map.js";
import { checkRobots } from "./robots.js";
import { checkSitemap } from "./sitemap.js";

/** Checks that the endpoint through which WordPress sites are built is closed to the public. */
const checkDeployEndpoint: LaunchCheck = async ({ net, scope }) => {
  const url = `${scope.origin}/wp-json/deploy/v1`;
  const answer = await net.fetch(url);
  // Only 404 passes. An answer such as 401 or 403 still shows that something is there, and status
  // 0 proves nothing.
  if (answer.status === 404) return [ok("deploy-endpoint", `${url} returns 404.`)];
  return [fail("deploy-endpoint", `${url} ${describeFetch(answer)}, not 404.`)];
};

const CHECKS: readonly LaunchCheck[] = [
  checkCertificate,
  checkPermanentRedirects,
  checkWwwRedirects,
  checkPages,
  checkRobots,
  checkSitemap,
  checkRedirectMap,
  checkBaseline,
  checkDeployEndpoint,
];

/** Checks the live site from the outside, as search engines and visitors see it. */
export const launchChecksStep: MachineStepRunner = ({ run, signal }) =>
  withLiveNet(signal, (net) => runLaunchChecks(run, net));

export async function runLaunchChecks(run: DeployRun, net: LiveNet): Promise<StepResult> {
  const scope = siteScope(run);
  const site = { net, scope, run };
  // No redirect is followed here, so a home page that answers 301 or 500 still counts as
  // reachable. Only status 0 ends the step early.
  const home = await net.fetch(scope.home);
  if (home.status === 0) {
    const silence = `${scope.home} ${describeFetch(home)}. The other checks were skipped.`;
    // A certificate problem explains the silence better than the plain message, so it takes
    // precedence if there is one.
    const { text } = (await certificateFault(site)) ?? fail("reachable", silence);
    return { ok: false, output: text };
  }
  const lines: CheckLine[] = [];
  // The checks run one after another, so the order of CHECKS is also the order of the lines within
  // each group below.
  for (const check of CHECKS) lines.push(...(await check(site)));
  const failures = lines.filter(({ isFailure }) => isFailure);
  const others = lines.filter(({ isFailure }) => !isFailure);
  return { ok: failures.length === 0, output: [...failures, ...others].map(({ text }) => text).join("\n") };
}
