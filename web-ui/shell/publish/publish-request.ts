import { isClientSlug } from "../../../common/designs/slugs.js";

/** What the user wants to publish, and how. */
export interface PublishRequest {
  /** The design's title in the showcase of all projects. */
  title: string;
  /** Whether to publish the next version, or to replace the current one at its address. */
  mode: "new" | "replace";
  /** Whether to publish from the card's own folder or from the project's. */
  source: "worktree" | "repo";
  clientSlug: string;
  /** The client's name as people write it. Undefined if it isn't known. */
  clientName?: string | undefined;
  /** One password for all previews of the client. Undefined keeps the current one, an empty text removes it. */
  reviewPassword?: string | undefined;
  /** Whether to publish although the design isn't in the shared repository. */
  publishWithoutRepo: boolean;
  author: string;
}

/** What is missing before the design can be published. */
export type MissingPart = "client" | "valid-client" | "author";

export function missingParts(
  { clientSlug, author }: Pick<PublishRequest, "clientSlug" | "author">,
  asksForClient: boolean,
  asksForAuthor: boolean,
): MissingPart[] {
  const missing: MissingPart[] = [];
  const client = clientSlug.trim();
  if (asksForClient && !client) missing.push("client");
  else if (asksForClient && !isClientSlug(client)) missing.push("valid-client");
  if (asksForAuthor && !author.trim()) missing.push("author");
  return missing;
}

/** Returns the address that a version will have, in readable form. */
export function publishTargetUrl(
  designsPublicUrl: string | undefined,
  clientSlug: string,
  version: number,
): string {
  const client = clientSlug || "<project>";
  const base = (designsPublicUrl ?? "")
    .trim()
    .replace(/^https?:\/\//i, "")
    .replace(/\/+$/, "");
  return base ? `${base}/${client}/v${version}/` : `v${version}.${client}.pages.dev`;
}
