import { DraftKind } from "../../kit/forms/drafts.js";
import type { PublishRequest } from "./publish-request.js";

/** What the user has typed for a card's design, until it is published. Never contains the password. */
export type PublishDraft = Pick<PublishRequest, "title" | "source" | "clientSlug" | "author">;

export const publishDrafts = new DraftKind<PublishDraft>("publish-design", { startsSomething: true });

export interface TypedAccess {
  reviewPassword: string;
  isPublic: boolean;
}

/**
 * Who may open a card's design, by card id, until the team cloud has stored it. Only kept in memory, so it is gone
 * after a reload.
 */
export const typedAccess = new Map<string, TypedAccess>();
