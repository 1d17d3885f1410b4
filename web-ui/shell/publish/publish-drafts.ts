import { DraftKind } from "../../kit/forms/drafts.js";
import type { PublishRequest } from "./publish-request.js";

/** What somebody typed for a card's design until it is published. Never the password. */
export type PublishDraft = Pick<PublishRequest, "title" | "source" | "clientSlug" | "author">;

export const publishDrafts = new DraftKind<PublishDraft>("publish-design");
