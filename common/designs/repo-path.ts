import { isPlainName } from "../plain-name.js";
import { designRepoSlug, designSlugify } from "./slugs.js";

/** The position of a design in the shared repository: "clients/<client>/<design>". */
export interface DesignLocation {
  client: string;
  design: string;
}

/** Returns where a card's design is in the shared repository, or will be. */
export function designLocationOf(clientSlug: string, title: string, cardId: string): DesignLocation {
  return { client: designSlugify(clientSlug), design: designRepoSlug(title, cardId) };
}

export function repoPathOf({ client, design }: DesignLocation): string {
  return `clients/${client}/${design}`;
}

/** Reads the path of a design in the shared repository. Null for any other path. */
export function parseDesignRepoPath(repoPath: string): DesignLocation | null {
  const [top, client, design, ...more] = repoPath.split("/");
  if (top !== "clients" || more.length > 0 || !isPlainName(client) || !isPlainName(design)) return null;
  return { client, design };
}

/** The studio's id for a design in the shared repository: "<client>__<design>". */
export function studioIdOf({ client, design }: DesignLocation): string {
  return `${client}__${design}`;
}

/**
 * Reads an id that `studioIdOf` has returned. Null for any other id, because that design isn't in the shared
 * repository.
 */
export function parseStudioId(designId: string): DesignLocation | null {
  const at = designId.indexOf("__");
  const [client, design] = [designId.slice(0, at), designId.slice(at + 2)];
  return at > 0 && isPlainName(client) && isPlainName(design) ? { client, design } : null;
}
