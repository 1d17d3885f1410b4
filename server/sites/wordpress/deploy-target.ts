import type { WordpressSiteEntry } from "../../../common/records/wordpress-site.js";
import type { StudioBundle } from "../studio/studio-exports.js";
import type { WpDeployRecord } from "./deploy-record.js";
import { rirorazProfileSlug } from "./riroraz.js";

/** An export of the studio from which a site is built. The agent downloads it from its public address. */
export interface StudioDeploySource {
  kind: "studio";
  designId: string;
  publishUrl: string;
  designDir: string;
  /** The path of the design's `design-dna.yml`; null if there is none. */
  dnaFile: string | null;
  bundle: StudioBundle;
  /** Only for an update: what the site has, and what has changed since. */
  update?: StudioUpdate;
}

export interface StudioUpdate {
  record: WpDeployRecord;
  changedPages: string[];
  changedAssets: string[];
}

/** A published design from which a site is built. */
export interface DnaDeploySource {
  kind: "dna";
  dnaName: string;
  dnaUrl: string;
}

export type DeploySource = DnaDeploySource | StudioDeploySource;

/** What an agent may know about the site. Never contains a password. */
export type DeployTarget = Pick<
  WordpressSiteEntry,
  "siteUrl" | "authMethod" | "sshAlias" | "wpcliAlias" | "host" | "port" | "username"
> & { rirorazProfile: string };

export function deployTargetOf(site: WordpressSiteEntry): DeployTarget {
  const { siteUrl, authMethod, sshAlias, wpcliAlias, host, port, username } = site;
  const rirorazProfile = rirorazProfileSlug(site.name);
  return { siteUrl, authMethod, sshAlias, wpcliAlias, host, port, username, rirorazProfile };
}
