import { isObject, type JsonObject } from "../../json.js";
import type { CoworkerItem } from "../../records/cowork.js";
import { offeredProposal, type Proposal, readProposal, unpolishedWording } from "./proposal.js";
import { hasPlan } from "./read-plan.js";

type Item = Pick<CoworkerItem, "title" | "output">;

const outputOf = ({ output }: Item): JsonObject => (isObject(output) ? output : {});

export const UNTITLED_PROPOSAL = "Untitled proposal";

/**
 * Whom a proposal is for. Those from before the field have only their title. Any other title is what its user calls the
 * item, and stands on no page for clients.
 */
export function clientOf(item: Item): string {
  const { proposalDraft } = outputOf(item);
  const hasField = isObject(proposalDraft) && typeof proposalDraft.client === "string";
  if (hasField) return readProposal(proposalDraft)?.client.trim() ?? "";
  return item.title === UNTITLED_PROPOSAL || hasPlan(item.output) ? "" : item.title;
}

/** What was typed last, under the name that it is for. */
export function draftOf(item: Item): Proposal | null {
  const draft = readProposal(outputOf(item).proposalDraft);
  return draft && { ...draft, client: clientOf(item) };
}

/** What the client's page offers. Null while nobody has polished it. */
export function offerOf(item: Item, draft: Proposal | null = draftOf(item)): Proposal | null {
  const polished = readProposal(outputOf(item).proposal);
  // A price is right as it was typed last, and nobody polishes a proposal again for it.
  return polished && draft ? offeredProposal(draft, polished) : polished;
}

/** The same text for all that read the same. */
export function textOfOffer(offer: Proposal): string {
  return JSON.stringify(offer, (_, value) => (typeof value === "string" ? value.trim() : value));
}

/**
 * Whose page lies at the published address while the proposal is for somebody else by now. The empty text for a page
 * without a name, and undefined where nobody would read what isn't theirs.
 */
export function formerClient(item: Item): string | undefined {
  const { portalUrl, publishedProposal } = outputOf(item);
  const published = portalUrl ? readProposal(publishedProposal)?.client : undefined;
  return published === undefined || isSameName(published, clientOf(item)) ? undefined : published;
}

/** Blanks and capitals make no other client. Anything else may, and is never guessed. */
function isSameName(one: string, other: string): boolean {
  const [first, second] = [one, other].map((name) => name.replace(/\s+/g, " ").trim().toLowerCase());
  return first === second;
}

/**
 * Whether the client would read a text that was polished for somebody else, although it has been written anew since. The
 * page keeps the former wording until then.
 */
export function hasOthersWording(item: Item): boolean {
  const { proposal, polishedFrom, publishedProposal } = outputOf(item);
  const draft = draftOf(item);
  // Many get their name last, and then it is whoever has read them.
  const [polished, published] = [proposal, publishedProposal].map((one) => readProposal(one)?.client.trim());
  const whose = polished || published;
  if (!whose || !draft || isSameName(whose, draft.client)) return false;
  return unpolishedWording(draft, polishedFrom) === "former";
}

/** What the client's page shows in the tabs beside the proposal. */
export function otherTabsOf(item: Item): string {
  const { landingUrl, radioScript, creativeAssets } = outputOf(item);
  return JSON.stringify([landingUrl, radioScript, creativeAssets]);
}

/** Whether the client would see something else if what is there by now was published. */
export function isPageBehind(item: Item, typed: Proposal): boolean {
  const { portalUrl, publishedProposal } = outputOf(item);
  const published = portalUrl ? readProposal(publishedProposal) : null;
  const offer = offerOf(item, typed);
  if (published === null || offer === null) return false;
  // Pages from before this was noted count as the same.
  const { otherTabs = otherTabsOf(item) } = isObject(publishedProposal) ? publishedProposal : {};
  return otherTabs !== otherTabsOf(item) || textOfOffer(published) !== textOfOffer(offer);
}
