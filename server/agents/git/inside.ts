import { isInside } from "../../lib/paths-inside.js";
import { realPathOf } from "./refs.js";

/** Whether a path of a workspace leads to a place in it: a repository may hold links to anywhere. */
export async function resolvesInside(workspace: string, path: string): Promise<boolean> {
  const [top, target] = await Promise.all([realPathOf(workspace), realPathOf(path)]);
  return isInside(target, top);
}
