import type { ScopeFlag, ScopeLink, ScopeState } from "../../../common/records/scope.js";
import { RpcError } from "../../lib/rpc-error.js";
import type { StoreContext } from "../../store/context.js";
import { requireProject } from "../../store/projects/require-project.js";

/** Where one card stands towards what was agreed with the client. */
export interface CardScope {
  links: ScopeLink[];
  flag: ScopeFlag | null;
  /** Items that the card seems to belong to, for a person to confirm. */
  suggestion: { itemIds: string[] } | null;
  /** The titles of all items named here, by their ids. */
  itemTitles: Record<string, string>;
}

export interface CardScopeBadge {
  badge: "out" | "partial" | "linked" | "suggested";
  itemTitle: string | null;
}

type Context = Pick<StoreContext, "registry">;
type Place = { slug: string };

async function refuse(ctx: Context, place: Place): Promise<never> {
  await requireProject(ctx, place.slug);
  throw new RpcError("PRECONDITION_FAILED", "Sync this project to Voxbury to track scope.");
}

export function getScope(ctx: Context, place: Place): Promise<ScopeState> {
  return refuse(ctx, place);
}

export function linkToScope(ctx: Context, place: Place): Promise<unknown> {
  return refuse(ctx, place);
}

export function dismissSuggestion(ctx: Context, place: Place): Promise<{ ok: true }> {
  return refuse(ctx, place);
}

export async function cardScope(ctx: Context, place: Place): Promise<CardScope> {
  await requireProject(ctx, place.slug);
  return { links: [], flag: null, suggestion: null, itemTitles: {} };
}

/** By card id; a card without a badge is missing. */
export async function boardScope(ctx: Context, place: Place): Promise<Record<string, CardScopeBadge>> {
  await requireProject(ctx, place.slug);
  return {};
}
