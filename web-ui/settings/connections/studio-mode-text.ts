import { counted } from "../../kit/counted.js";
import type { RpcOutputs } from "../../kit/rpc.js";

type StudioStatus = Pick<RpcOutputs["studio"]["status"], "override" | "bundled" | "embedded">;

export function studioModeText({ override, bundled, embedded }: StudioStatus): string {
  if (override) return `Local studio at ${override} (overrides the bundled one).`;
  if (embedded) {
    const { url, version, roots } = embedded;
    const build = version?.commit ? ` (Fennick ${version.tag || version.commit})` : "";
    return `Bundled studio on ${url}${build}, listing ${counted(roots.length, "design root")}.`;
  }
  return bundled
    ? "A studio bundle is present but did not start; see the server log."
    : "No studio bundled in this build.";
}
