/*
 * Decides the outcome of a single access check. `runDeployCheck` looks up the function for a key
 * in a table and hands it the input, the shared operations and an abort signal. That function
 * returns passed or failed, with a text for the user and, where one is known, whom to ask for
 * access. Errors aren't caught here, so the caller has to handle a rejected promise, for example
 * when GitHub doesn't answer.
 */
import type { DeployCheck, DeployCheckKey, DeployEnvironment } from "../../../../common/deploy/records.js";
import type { WordpressConnection } from "../../../../common/records/wordpress-site.js";
import type { RunSite } from "../machine-step.js";
import { pageFolders, pagesSource } from "../source.js";
import type { AccessOperations } from "./operations.js";

export interface PreflightInput {
  site: RunSite;
  environment: DeployEnvironment;
  /** Empty or undefined if the run has no domain. */
  domain?: string;
  keys?: readonly DeployCheckKey[];
  targetId?: string | null;
  /** Whether to also check that the repository has the site's pages. Defaults to yes. */
  checkOutput?: boolean;
  /** Whether to run the checks again even if there are recent results. */
  fresh?: boolean;
}

export type CheckOutcome = Pick<DeployCheck, "status" | "detail" | "grantedBy">;

const pass = (detail: string): CheckOutcome => ({ status: "passed", detail, grantedBy: null });
const fail = (detail: string, grantedBy: string | null = null): CheckOutcome => ({
  status: "failed",
  detail,
  grantedBy,
});

type Check = (input: PreflightInput, ask: AccessOperations, signal: AbortSignal) => Promise<CheckOutcome>;

/**
 * The Record type makes a key without a check a compile error.
 */
const CHECKS: Record<DeployCheckKey, Check> = {
  async permission(_, ask) {
    if ((await ask.whoami()).canDeploySites) return pass("You can deploy sites.");
    const admin = "An organization admin, in Quellan → Members → Can deploy sites";
    return fail("Deploying sites needs the sitesDeploy permission.", admin);
  },
  async tools(_, ask, signal) {
    const { code } = await ask.gh(["--version"], signal);
    if (code === 0) return pass("GitHub CLI is installed.");
    return fail("The GitHub CLI is not installed. Run: brew install gh");
  },
  repo: checkRepo,
  async hosting(_, ask) {
    const { canHost, reason, ownerName } = await ask.hosting();
    if (canHost) return pass("Hosting is available.");
    return fail(reason || "Hosting is not available.", ownerName);
  },
  async domain({ domain = "" }, ask) {
    if ((await ask.domainOwner(domain)) !== "other") return pass(`${domain} is available to this site.`);
    return fail(`${domain} is connected to another organization's site.`, "Kelvaro support");
  },
  async wordpress({ site, targetId }, ask) {
    // Asked before the connection itself, so if this request rejects, the whole check does too,
    // even for a site whose install is connected.
    const host = targetId ? await ask.targetContact(targetId) : null;
    const contact = `Settings → Connections → WordPress${host ? `. Host access: ${host}` : ""}`;
    if (!site.wpSiteId) {
      const hint = "Choose its registry entry when you start the deploy.";
      return fail(`No WordPress install is linked to this site. ${hint}`, contact);
    }
    const connection = await ask.wordpress(site.wpSiteId);
    if (connection.state === "connected") return pass("The WordPress install is connected.");
    // An empty or missing remedy is filtered out, so that the text doesn't end in a space.
    return fail([explainConnection(connection), connection.remedy].filter(Boolean).join(" "), contact);
  },
};

export const runDeployCheck = (
  key: DeployCheckKey,
  input: PreflightInput,
  ask: AccessOperations,
  signal: AbortSignal,
): Promise<CheckOutcome> => CHECKS[key](input, ask, signal);

/**
 * Checks whether the user can read the site's repository, and whether it has pages in a folder that a run would fetch.
 */
async function checkRepo(
  { site, checkOutput = true }: PreflightInput,
  ask: AccessOperations,
  signal: AbortSignal,
): Promise<CheckOutcome> {
  const source = pagesSource(site);
  // A string is the reason why there is no source to check. It becomes the detail, and GitHub
  // isn't asked.
  if (typeof source === "string") return fail(source);
  const { repo, folder } = source;
  // Comes before the repository request, because that would fail for a signed-out user and be
  // reported as missing access to the repository.
  if (!(await ask.isSignedIn())) return fail("The GitHub CLI is not signed in. Run: gh auth login");
  const rights = await ask.gh(["api", `repos/${repo}`, "--jq", ".permissions.pull"], signal);
  // Both conditions matter: the request can succeed for a repository and still print something
  // other than "true". The trim removes the line break that the CLI prints after the value.
  if (rights.code !== 0 || rights.stdout.trim() !== "true")
    return fail(`You cannot read ${repo} on GitHub.`, ask.dnaAccessContact() ?? "A GitHub admin of Kelvaro");
  if (!checkOutput || folder === null) return pass(`You can read ${repo}.`);
  // The first folder gives its name to the failure text. The others are tried one after another,
  // and the search ends at the first index page. With three folders and pages in the second, two
  // requests are made.
  const [output = "", ...others] = pageFolders(folder);
  const hasPages = async (path: string) =>
    (await ask.gh(["api", `repos/${repo}/contents/${path}/index.html`, "--silent"], signal)).code === 0;
  if (await hasPages(output)) return pass(`You can read ${repo}, and it has an output folder.`);
  for (const path of others)
    if (await hasPages(path)) return pass(`You can read ${repo}, and ${path} has the site's pages.`);
  return fail(`${repo} has no ${output} folder with an index page.`);
}

/**
 * The last text serves whatever state remains. "connected" doesn't get that far, because the
 * WordPress check has already returned by then.
 */
function explainConnection({ state, reason }: WordpressConnection): string {
  if (state === "not-registered") return "This site's WordPress install is not in the site registry.";
  if (state === "no-credentials")
    return "This site's WordPress install has no usable credentials on this machine.";
  if (state === "not-synced") return "This site's WordPress connection is not synced on this machine.";
  return `The WordPress install did not answer (${reason}).`;
}
