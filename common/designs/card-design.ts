import type { Card } from "../records/board.js";
import { parseDesignRepoPath } from "./repo-path.js";
import { clientSlugFromTitle, designRepoSlug, withoutMark } from "./slugs.js";

export interface CardDesign {
  client: string;
  title: string;
  /** The name of the design's folder, which is in the client's folder in the shared repository. */
  folder: string;
}

type DesignCard = Pick<
  Card,
  "id" | "title" | "previewTitle" | "previewClientSlug" | "dnaSyncClientSlug" | "dnaSyncTitle" | "dnaRepoPath"
>;

/**
 * Returns the client, title and folder with which a card's design was published. What isn't known is derived from the
 * card's title.
 */
export function cardDesign(card: DesignCard): CardDesign {
  const title = withoutMark(card.previewTitle || card.dnaSyncTitle || card.title);
  return {
    client: card.previewClientSlug || card.dnaSyncClientSlug || clientSlugFromTitle(card.title),
    title,
    folder: parseDesignRepoPath(card.dnaRepoPath ?? "")?.design ?? designRepoSlug(title, card.id),
  };
}
