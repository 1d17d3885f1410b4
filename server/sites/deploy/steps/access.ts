import { DEPLOY_CHECK_KEYS, type DeployCheckKey } from "../../../../common/deploy/records.js";
import { deployCheckDeps } from "../access/operations.js";
import { deployPreflight } from "../access/preflight.js";
import type { MachineStepRunner } from "../machine-step.js";

/**
 * Checks the access that all later steps need, so that the user has time to get what is missing. Only fails if the user
 * may not deploy sites at all.
 */
export const accessStep: MachineStepRunner = async ({ run, site, brain, config }) => {
  const needed = new Set<string>(["permission", ...run.steps.flatMap(({ needs }) => needs)]);
  const access = await deployPreflight(
    {
      site,
      environment: run.environment,
      domain: run.domain,
      targetId: run.targetId,
      keys: [...needed].filter(isKnownKey),
    },
    deployCheckDeps(config, brain),
  );
  const lines = access.map(({ label, status, detail, grantedBy }) => {
    const ask = status === "failed" && grantedBy ? ` Ask: ${grantedBy}` : "";
    return `${label}: ${status}. ${detail}${ask}`;
  });
  const ok = !access.some(({ key, status }) => key === "permission" && status === "failed");
  return { ok, output: lines.join("\n"), data: { access } };
};

function isKnownKey(key: string): key is DeployCheckKey {
  return DEPLOY_CHECK_KEYS.some((known) => known === key);
}
