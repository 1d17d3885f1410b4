import { isInside } from "../../lib/paths-inside.js";
import { realPathOf } from "./refs.js";

/**
 * Whether a path is still inside the workspace after following symlinks. A repository may contain symlinks to anywhere.
 */
export async function resolvesInside(workspace: string, path: string): Promise<boolean> {
  const [top, target] = await Promise.all([realPathOf(workspace), realPathOf(path)]);
  return isInside(target, top);
}
