import { isObject, type JsonObject } from "../../json.js";
import type { CoworkerItem } from "../../records/cowork.js";
import { offeredProposal, type Proposal, readProposal, unpolishedWording } from "./proposal.js";
import { hasPlan } from "./read-plan.js";

type Item = Pick<CoworkerItem, "title" | "output">;

const outputOf = ({ output }: Item): JsonObject => (isObject(output) ? output : {});

export const UNTITLED_PROPOSAL = "Untitled proposal";

/**
 * Returns the client's name. Older proposals have no field for it, so this returns their title instead. The title of
 * any other item is the user's own name for it, and clients must not see that.
 */
export function clientOf(item: Item): string {
  const { proposalDraft } = outputOf(item);
  const hasField = isObject(proposalDraft) && typeof proposalDraft.client === "string";
  if (hasField) return readProposal(proposalDraft)?.client.trim() ?? "";
  return item.title === UNTITLED_PROPOSAL || hasPlan(item.output) ? "" : item.title;
}

/** The proposal as the user typed it last, with the client's name. Null if there is none. */
export function draftOf(item: Item): Proposal | null {
  const draft = readProposal(outputOf(item).proposalDraft);
  return draft && { ...draft, client: clientOf(item) };
}

/** What the client's page offers. Null if the proposal hasn't been polished. */
export function offerOf(item: Item, draft: Proposal | null = draftOf(item)): Proposal | null {
  const polished = readProposal(outputOf(item).proposal);
  // Use the facts of the draft, because nobody polishes a proposal again after changing a price.
  return polished && draft ? offeredProposal(draft, polished) : polished;
}

/** Returns an offer as text, to compare it with another one. Ignores spaces at the start and end of its texts. */
export function textOfOffer(offer: Proposal): string {
  return JSON.stringify(offer, (_, value) => (typeof value === "string" ? value.trim() : value));
}

/**
 * Returns the client whose page is still published at the item's address, if the proposal is for another client now.
 * Empty if that page names no client. Undefined if publishing would replace nobody else's page.
 */
export function formerClient(item: Item): string | undefined {
  const { portalUrl, publishedProposal } = outputOf(item);
  const published = portalUrl ? readProposal(publishedProposal)?.client : undefined;
  return published === undefined || isSameName(published, clientOf(item)) ? undefined : published;
}

/** Ignores spaces and case. Any other difference could mean another client. */
function isSameName(one: string, other: string): boolean {
  const [first, second] = [one, other].map((name) => name.replace(/\s+/g, " ").trim().toLowerCase());
  return first === second;
}

/**
 * Whether the client would read a text that was polished for another client. This happens if the user has rewritten the
 * text since, but hasn't had it polished again.
 */
export function hasOthersWording(item: Item): boolean {
  const { proposal, polishedFrom, publishedProposal } = outputOf(item);
  const draft = draftOf(item);
  // Many proposals only get a client after they are polished. Then the texts belong to the client for whom they were
  // published.
  const [polished, published] = [proposal, publishedProposal].map((one) => readProposal(one)?.client.trim());
  const whose = polished || published;
  if (!whose || !draft || isSameName(whose, draft.client)) return false;
  return unpolishedWording(draft, polishedFrom) === "former";
}

/** Returns what the client's page shows besides the proposal, as a text to compare. */
export function otherTabsOf(item: Item): string {
  const { landingUrl, radioScript, creativeAssets } = outputOf(item);
  return JSON.stringify([landingUrl, radioScript, creativeAssets]);
}

/** Whether the client would see something else if the proposal was published again. */
export function isPageBehind(item: Item, typed: Proposal): boolean {
  const { portalUrl, publishedProposal } = outputOf(item);
  const published = portalUrl ? readProposal(publishedProposal) : null;
  const offer = offerOf(item, typed);
  if (published === null || offer === null) return false;
  // Older versions didn't store `otherTabs`. Then assume that the other tabs haven't changed.
  const { otherTabs = otherTabsOf(item) } = isObject(publishedProposal) ? publishedProposal : {};
  return otherTabs !== otherTabsOf(item) || textOfOffer(published) !== textOfOffer(offer);
}
