import { type DeployedTo, isSameSite } from "../../../common/site-host.js";
import type { RpcOutputs } from "../../kit/rpc.js";

export type StudioDeploy = RpcOutputs["studio"]["deploys"][number];

/** The status of a design's newest deploy, as a text for the user. */
export interface DeployStatus {
  tone: "busy" | "bad" | "ok";
  text: string;
  /** Everything that the check has found, if `text` only has the first. */
  findings?: string;
  /** The address where the design is live. */
  link?: string;
}

/** Returns "update" if the site already has the design, otherwise "deploy". */
export function deployAction(deploys: readonly StudioDeploy[], site: DeployedTo): StudioDeploy["mode"] {
  const isThere = deploys.some((deploy) => isSameSite(deploy, site) && deploy.record !== undefined);
  return isThere ? "update" : "deploy";
}

/**
 * Returns a site's deploy that is waiting for the user on its card. Until that deploy is over, another one to the same
 * site would be refused.
 */
export function waitingDeploy(deploys: readonly StudioDeploy[], site: DeployedTo): StudioDeploy | undefined {
  return deploys.find((deploy) => isSameSite(deploy, site) && deploy.state === "waiting");
}

/** Whether a deploy is running, or its result is still being checked. */
export function isInFlight(deploy: StudioDeploy | undefined): boolean {
  if (!deploy) return false;
  const { state, check } = deploy;
  return state === "running" || (state === "done" && (!check || check.state === "running"));
}

export function deployStatus(deploy: StudioDeploy | undefined): DeployStatus | null {
  if (!deploy) return null;
  const { state, mode, error, check, siteUrl } = deploy;
  const host = withoutScheme(siteUrl).replace(/\/+$/, "");
  const isUpdate = mode === "update";
  if (state === "running") {
    return { tone: "busy", text: isUpdate ? `Updating ${host}…` : `Deploying to ${host}…` };
  }
  if (state === "waiting") {
    return { tone: "busy", text: `The ${isUpdate ? "update" : "deploy"} to ${host} waits on its card.` };
  }
  if (state === "failed") return { tone: "bad", text: error || `The deploy to ${host} failed.` };
  if (!check || check.state === "running") {
    return { tone: "busy", text: `Checking the live page on ${host}…` };
  }
  const where = isUpdate ? `Updated on ${host}` : `Live on ${host}`;
  const link = livePage(deploy);
  if (check.state === "fail") {
    const [first = "the check failed", ...more] = check.findings;
    const rest = more.length > 0 ? ` (and ${more.length} more)` : "";
    const text = `${where}, but it needs attention: ${first}${rest}`;
    return { tone: "bad", text, link, ...(rest && { findings: check.findings.join("\n") }) };
  }
  const checked =
    check.state === "skipped" ? ` (not checked: ${check.reason || "no browser"})` : ", checks pass";
  return { tone: "ok", text: where + checked, link };
}

function livePage({ siteUrl, record }: StudioDeploy): string | undefined {
  const pages = record?.pages ?? [];
  const page = pages.find(({ source }) => source === "index.html") ?? pages[0];
  return page && `${siteUrl.replace(/\/+$/, "")}/${page.slug}/`;
}

export function withoutScheme(url: string): string {
  return url.replace(/^https?:\/\//, "");
}
