import type { WordpressSiteEntry } from "../../../common/records/wordpress-site.js";
import type { StudioBundle } from "../studio/studio-exports.js";
import type { WpDeployRecord } from "./deploy-record.js";
import { rirorazProfileSlug } from "./riroraz.js";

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
  update?: StudioUpdate;
}

export interface StudioUpdate {
  record: WpDeployRecord;
  changedPages: string[];
  changedAssets: string[];
}

/** A published design. */
export interface DnaDeploySource {
  kind: "dna";
  dnaName: string;
  dnaUrl: string;
}

export type DeploySource = DnaDeploySource | StudioDeploySource;

/** What an agent is told of the site. Never a password. */
export type DeployTarget = Pick<
  WordpressSiteEntry,
  "siteUrl" | "authMethod" | "sshAlias" | "wpcliAlias" | "host" | "port" | "username"
> & { rirorazProfile: string };

export function deployTargetOf(site: WordpressSiteEntry): DeployTarget {
  const { siteUrl, authMethod, sshAlias, wpcliAlias, host, port, username } = site;
  const rirorazProfile = rirorazProfileSlug(site.name);
  return { siteUrl, authMethod, sshAlias, wpcliAlias, host, port, username, rirorazProfile };
}
