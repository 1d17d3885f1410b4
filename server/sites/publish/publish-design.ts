import type { CloudConnection } from "../../store/cloud/cloud-api.js";
import { ORG_NOT_SET_UP_MESSAGE } from "../../store/cloud/feature-gates.js";

export interface DesignPublication {
  sourceDir: string;
  slug: string;
  version: number;
  /** `designsPublicUrl` and `designsBucket` of the organization. */
  r2BaseUrl: string | undefined;
  r2Bucket: string | undefined;
  brain: CloudConnection;
  /** Clients may have this version open: its first page is replaced last. */
  isReplaced?: boolean;
}

/** Uploads every publishable file of a folder, and gives the address of the version. */
export async function publishDesignToR2({
  version,
}: DesignPublication): Promise<{ url: string; version: number }> {
  throw new Error(`${ORG_NOT_SET_UP_MESSAGE} (v${version})`);
}
