import type { AppConfig } from "../../../common/records/config.js";
import { withoutTrailingSlashes } from "../../../common/without-end.js";
import { getBundledStudioDir } from "../../store/paths.js";
import {
  type EmbeddedStudio,
  embeddedStudio,
  embeddedStudioSoon,
  hasStudioBuild,
} from "./embedded-studio.js";

const PROBE_LIMIT_MS = 1_500;

type Config = Pick<AppConfig, "studioBaseUrl">;

export interface StudioStatus {
  /** A studio on this computer that the user entered in its place. */
  override: string | null;
  bundled: boolean;
  bundleDir: string;
  /** The studio that runs within this server. */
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

/** Any other address is that of the team's service, not of an editor. */
function studioOverride({ studioBaseUrl = "" }: Config): string | null {
  const base = withoutTrailingSlashes(studioBaseUrl);
  return /^https?:\/\/(127\.0\.0\.1|localhost|\[::1\])(:\d+)?$/i.test(base) ? base : null;
}

export interface EditorBase {
  base: string | null;
  source: "override" | "embedded" | null;
  reachable?: boolean;
  /** Without a studio: whether this build has one, which then did not start or has ended. */
  bundled?: boolean;
}

/** Where the studio's editor is served. */
export async function editorBase(config: Config): Promise<EditorBase> {
  const override = studioOverride(config);
  if (override) return { base: override, source: "override", reachable: await answers(override) };
  const studio = await embeddedStudioSoon();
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
