import type { RpcOutputs } from "../../../kit/rpc.js";

type Newest = RpcOutputs["board"]["listDnas"][number];
type RepoDesign = RpcOutputs["board"]["dnaDesigns"]["designs"][number];

export type DesignToBuild = Pick<Newest, "slug" | "name" | "title" | "url" | "version" | "cardId"> &
  Partial<Pick<Newest, "formerCardIds">>;

/**
 * What can be built on a site: its own design first. Of several designs of a client somebody has to choose, since a landing
 * page would take the place of the site's home page.
 */
export function designsToBuild(
  newest: readonly DesignToBuild[],
  published: readonly Pick<RepoDesign, "repoPath" | "title" | "previewUrl" | "version" | "sourceCardId">[],
  repoPath: string | null | undefined,
): { own: DesignToBuild | null; designs: DesignToBuild[] } {
  const path = partsOf(repoPath).join("/");
  const design = published.find((other) => path !== "" && other.repoPath === path);
  const slug = partsOf(path).at(-1);
  if (!design?.previewUrl || !slug) {
    const [only = null, ...others] = newest.filter((other) => other.slug === slug);
    return { own: others.length === 0 ? only : null, designs: [...newest] };
  }
  // This machine's copy of the repository may be older than the list, and so may be what the site's own entry says.
  const source = design.sourceCardId;
  const listed =
    source &&
    newest.find(({ cardId, formerCardIds }) => cardId === source || formerCardIds?.includes(source));
  const own = listed || { slug, name: design.title, url: design.previewUrl, version: design.version ?? 1 };
  return { own, designs: [own, ...newest.filter(({ url }) => url !== own.url)] };
}

const partsOf = (path: string | null | undefined): string[] =>
  (path ?? "").split("/").filter((part) => part !== "" && part !== ".");
