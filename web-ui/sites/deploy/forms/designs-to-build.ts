import type { RpcOutputs } from "../../../kit/rpc.js";

type Newest = RpcOutputs["board"]["listDnas"][number];
type RepoDesign = RpcOutputs["board"]["dnaDesigns"]["designs"][number];

export type DesignToBuild = Pick<Newest, "slug" | "name" | "title" | "url" | "version" | "cardId"> &
  Partial<Pick<Newest, "formerCardIds">>;

/**
 * Returns the designs that can be built on a site, its own design first. `own` is null if the client has no design, or
 * several that could be the site's. The user must choose then, because a landing page would replace the site's home
 * page.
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
  // Prefer the entry in `newest`, because `published` comes from this machine's copy of the repository, which may be
  // outdated.
  const source = design.sourceCardId;
  const listed =
    source &&
    newest.find(({ cardId, formerCardIds }) => cardId === source || formerCardIds?.includes(source));
  const own = listed || { slug, name: design.title, url: design.previewUrl, version: design.version ?? 1 };
  return { own, designs: [own, ...newest.filter(({ url }) => url !== own.url)] };
}

const partsOf = (path: string | null | undefined): string[] =>
  (path ?? "").split("/").filter((part) => part !== "" && part !== ".");
