import type { RpcOutputs } from "../../../kit/rpc.js";

type Newest = RpcOutputs["board"]["listDnas"][number];
type RepoDesign = RpcOutputs["board"]["dnaDesigns"]["designs"][number];

export type DesignToBuild = Pick<Newest, "slug" | "name" | "url" | "version">;

/**
 * What can be built on a site: its own design first, then each client's newest. A client's newest may be a landing page,
 * and would take the place of the site's home page.
 */
export function designsToBuild(
  newest: readonly DesignToBuild[],
  published: readonly Pick<RepoDesign, "repoPath" | "title" | "previewUrl" | "version">[],
  repoPath: string | null | undefined,
): { own: DesignToBuild | null; designs: DesignToBuild[] } {
  const path = partsOf(repoPath).join("/");
  const design = published.find((other) => path !== "" && other.repoPath === path);
  const slug = partsOf(path).at(-1);
  if (!design?.previewUrl || !slug) {
    return { own: newest.find((other) => other.slug === slug) ?? null, designs: [...newest] };
  }
  const own = { slug, name: design.title, url: design.previewUrl, version: design.version ?? 1 };
  return { own, designs: [own, ...newest.filter(({ url }) => url !== own.url)] };
}

const partsOf = (path: string | null | undefined): string[] =>
  (path ?? "").split("/").filter((part) => part !== "" && part !== ".");
