import type { AgentsContext } from "../../agents/context.js";
import type { StudioBundle } from "../studio/studio-exports.js";
import type { WpDeployRecord } from "./deploy-record.js";

/** What a site is built from: an export of the studio, which the agent pulls from its public address. */
export interface StudioDeploySource {
  kind: "studio";
  designId: string;
  publishUrl: string;
  designDir: string;
  /** The design's `design-dna.yml`. */
  dnaFile: string | null;
  bundle: StudioBundle;
  /** What the site has, and what differs from it. */
  update?: { record: WpDeployRecord; changedPages: string[]; changedAssets: string[] };
}

export interface DeployRequest {
  type: "wpdeploy";
  title: string;
  input: unknown;
  wpSiteId: string;
  mode: "deploy" | "update";
  source: StudioDeploySource;
}

export type DeploySession = { cardId: string; slug: string; site: { siteUrl: string } } | { error: string };

/** Starts the agent that builds a WordPress site. No site is registered before the registry is there. */
export async function startWordpressDeploySession(
  _ctx: AgentsContext,
  _request: DeployRequest,
): Promise<DeploySession> {
  return { error: "WordPress site not found in the registry." };
}
