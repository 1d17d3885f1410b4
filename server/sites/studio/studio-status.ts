import type { AppConfig } from "../../../common/records/config.js";
import { withoutTrailingSlashes } from "../../../common/without-end.js";
import { getBundledStudioDir } from "../../store/paths.js";
import {
  type EmbeddedStudio,
  embeddedStudio,
  hasStudioBuild,
  waitForEmbeddedStudio,
} from "./embedded-studio.js";

const PROBE_LIMIT_MS = 1_500;

type Config = Pick<AppConfig, "studioBaseUrl">;

export interface StudioStatus {
  /** The address of another studio on this computer, if the user has entered one. */
  override: string | null;
  bundled: boolean;
  bundleDir: string;
  /** The studio that runs inside this server; null if there is none. */
  embedded: Omit<EmbeddedStudio, "dir"> | null;
}

export async function studioStatus(config: Config): Promise<StudioStatus> {
  const bundleDir = getBundledStudioDir();
  const studio = embeddedStudio();
  return {
    override: studioOverride(config),
    bundled: await hasStudioBuild(bundleDir),
    bundleDir,
    embedded: studio && { url: studio.url, port: studio.port, version: studio.version, roots: studio.roots },
  };
}

/**
 * Returns the configured address if it is on this computer; otherwise null. Any other address belongs to the team's
 * service, which has no editor.
 */
function studioOverride({ studioBaseUrl = "" }: Config): string | null {
  const base = withoutTrailingSlashes(studioBaseUrl);
  return /^https?:\/\/(127\.0\.0\.1|localhost|\[::1\])(:\d+)?$/i.test(base) ? base : null;
}

export interface EditorBase {
  base: string | null;
  source: "override" | "embedded" | null;
  reachable?: boolean;
  /** If there is no studio, whether this build includes one. It has then failed to start, or has ended. */
  bundled?: boolean;
}

/** Returns the address of the studio's editor; null if there is none. */
export async function editorBase(config: Config): Promise<EditorBase> {
  const override = studioOverride(config);
  if (override) return { base: override, source: "override", reachable: await answers(override) };
  const studio = await waitForEmbeddedStudio();
  if (studio) return { base: studio.url, source: "embedded" };
  return { base: null, source: null, bundled: await hasStudioBuild() };
}

async function answers(base: string): Promise<boolean> {
  try {
    const response = await fetch(`${base}/api/manifest`, { signal: AbortSignal.timeout(PROBE_LIMIT_MS) });
    await response.body?.cancel();
    return response.ok;
  } catch {
    return false;
  }
}
