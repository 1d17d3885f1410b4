/*
 * Turns a setup request into a campaign plan: it loads the house method, builds the prompt, lets
 * the agent read the account in the browser, and checks which account was really read before it
 * returns anything. The plan joins the agent's answer with the account's confirmed identity and an
 * SEO ranking that is computed from the keyword export without the agent.
 */
import { readFile } from "node:fs/promises";
import { join } from "node:path";
import { checkAccount } from "../../../../common/ads/evidence.js";
import { type AdsSetupPlan, readSetupPlan } from "../../../../common/ads/setup-plan.js";
import { orgLabel } from "../../../../common/org-brand.js";
import { currentBrand } from "../../../store/brand/current-brand.js";
import { getBundledSkillsDir } from "../../../store/paths.js";
import { browserJob } from "../browser-lock.js";
import { askInBrowser } from "../browser-run.js";
import { CHECK_AND_REPEAT } from "../review/run-review.js";
import { rankSeoPriorities } from "./seo-priorities.js";
import { type AdsSetupInput, buildSetupRun, type HouseMethod } from "./setup-prompt.js";

/**
 * Reads the organization's instructions for ad accounts. The prompt has to contain the text, because the agent can't
 * read files.
 */
async function houseMethod(): Promise<HouseMethod> {
  const path = join(getBundledSkillsDir(), "google-ads-build", "references", "house-method.md");
  // Any read failure, not just a missing file, becomes null, and the prompt then leaves the house
  // method out.
  const text = await readFile(path, "utf8").catch(() => null);
  return { organization: orgLabel(currentBrand()), text };
}

/** Plans the campaigns for an account. Throws an error for the user if that fails. */
export async function runAdsSetup(
  input: AdsSetupInput,
  report: (line: string) => void,
  name = input.accountId,
): Promise<AdsSetupPlan> {
  const { accountId, keywordData = [] } = input;
  const begins = `Reading what account ${accountId} already runs…`;
  const run = buildSetupRun(input, await houseMethod());
  const { answer, evidence } = await askInBrowser(browserJob(`the plan for ${name}`, begins, report), run);
  const check = checkAccount(evidence, accountId);
  if (!check.ok) throw new Error(`${check.reason} ${CHECK_AND_REPEAT}`);
  // The order matters: the checked evidence comes after the agent's answer and so overrides any
  // account fields in it.
  return {
    ...readSetupPlan(answer),
    accountId: check.evidence.accountId,
    accountName: check.evidence.accountName,
    existing: check.evidence.campaigns,
    seoPriorities: rankSeoPriorities(keywordData),
  };
}
