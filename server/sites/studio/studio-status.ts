import { access } from "node:fs/promises";
import { join } from "node:path";
import type { AppConfig } from "../../../common/records/config.js";
import { withoutTrailingSlashes } from "../../store/cloud/platform-cloud-config.js";
import { getBundledStudioDir } from "../../store/paths.js";

export interface StudioStatus {
  /** A studio on this computer that the user entered in its place. */
  override: string | null;
  bundled: boolean;
  bundleDir: string;
  /** The studio that runs within this server. */
  embedded: {
    url: string;
    port: number;
    version: { tag?: string; commit?: string };
    roots: unknown;
  } | null;
}

export async function studioStatus({
  studioBaseUrl,
}: Pick<AppConfig, "studioBaseUrl">): Promise<StudioStatus> {
  const bundleDir = getBundledStudioDir();
  const bundled = await access(join(bundleDir, "embed.mjs")).then(
    () => true,
    () => false,
  );
  return { override: loopbackAddress(studioBaseUrl), bundled, bundleDir, embedded: null };
}

/** Any other address is that of the team's service, not of an editor. */
function loopbackAddress(address = ""): string | null {
  const base = withoutTrailingSlashes(address);
  return /^https?:\/\/(127\.0\.0\.1|localhost|\[::1\])(:\d+)?$/i.test(base) ? base : null;
}
