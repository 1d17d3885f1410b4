import { isClientSlug } from "../../../common/designs/slugs.js";

/** What the user wants published, and how. */
export interface PublishRequest {
  /** Under which the showcase of all projects lists the design. */
  title: string;
  /** The next version, or the current one anew under its old address. */
  mode: "new" | "replace";
  /** The card's own folder, or the project's. */
  source: "worktree" | "repo";
  clientSlug: string;
  /** As people write the client; undefined where nobody knows. */
  clientName?: string | undefined;
  /** One for all previews of the client. Without it the client keeps what there is; empty takes it away. */
  reviewPassword?: string | undefined;
  /** Although the design did not get into the shared repository. */
  publishWithoutRepo: boolean;
  author: string;
}

/** Why the design can't be published yet. */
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

/** The address that a version will have, as people read it. */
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
