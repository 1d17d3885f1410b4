import { DraftKind } from "../../kit/forms/drafts.js";
import type { PublishRequest } from "./publish-request.js";

/** What somebody typed for a card's design until it is published. Never the password. */
export type PublishDraft = Pick<PublishRequest, "title" | "source" | "clientSlug" | "author">;

export const publishDrafts = new DraftKind<PublishDraft>("publish-design", { startsSomething: true });

export interface TypedAccess {
  reviewPassword: string;
  isPublic: boolean;
}

/** Who is to get into a card's design, until the team cloud has it. Never stored, so a reload ends it. */
export const typedAccess = new Map<string, TypedAccess>();
