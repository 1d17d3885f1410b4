import { RpcError } from "../../lib/rpc-error.js";
import { ORG_NOT_SET_UP_MESSAGE } from "../../store/cloud/feature-gates.js";

/** A client that has published designs. */
export interface ShowcaseClient {
  slug: string;
  name: string;
  /** The client that this one is another name of. */
  canonical: string | null;
  key: string;
  hidden: boolean;
}

/** A client's newest published design. */
export interface PublishedDesign {
  slug: string;
  name: string;
  url: string;
  version: number;
  publishedAt: string;
  cardId: string;
}

export async function listShowcaseSlugs(): Promise<ShowcaseClient[]> {
  return [];
}

/** By name. */
export async function listDnas(): Promise<PublishedDesign[]> {
  return [];
}

/** The version that a client's next design gets. */
export async function nextClientVersion(_clientSlug: string): Promise<number> {
  return 1;
}

/** Stands before everything that publishes a design or changes the showcase. */
export function requireDesignPublishing(): never {
  throw new RpcError("PRECONDITION_FAILED", ORG_NOT_SET_UP_MESSAGE);
}
