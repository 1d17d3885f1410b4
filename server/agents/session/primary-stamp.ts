import { textOf } from "../../../common/json.js";
import type { Card } from "../../../common/records/board.js";
import { teamworkFlags } from "../../../common/teamwork-flags.js";
import { inBackground } from "../../lib/in-background.js";
import { wait } from "../../lib/wait.js";
import { anObject } from "../../store/cloud/answer-shapes.js";
import { askCloud } from "../../store/cloud/ask-cloud.js";
import { withoutTrailingSlashes } from "../../store/cloud/platform-cloud-config.js";
import { tokenFingerprint } from "../../store/cloud/token-outcome.js";
import type { CloudAccess } from "../../store/context.js";
import type { AgentsContext } from "../context.js";
import type { CardSession } from "./card-session.js";
import { Refusal } from "./refusal.js";

type PrimaryOwner = Pick<Card, "primaryAssigneeUserId" | "primaryAssigneeName">;
type Person = { id: number; name: string };

/** What the person at this machine may do with a card that has, or has not, a person responsible for it. */
export type StampDecision =
  | { kind: "proceed" }
  | { kind: "autoStamp"; userId: number; name: string }
  | { kind: "mismatch"; existingName: string; existingUserId: number };

export function decidePrimaryStamp(card: PrimaryOwner, person: Person | null): StampDecision {
  const { primaryAssigneeUserId: owner, primaryAssigneeName: ownerName } = card;
  const isUnset = owner === undefined || owner === null;
  // An id of another service says nothing about this one's people.
  if (!person || (typeof owner === "string" && !/^\d+$/.test(owner))) return { kind: "proceed" };
  if (isUnset) return { kind: "autoStamp", userId: person.id, name: person.name || `User ${person.id}` };
  if (String(owner) === String(person.id)) return { kind: "proceed" };
  return { kind: "mismatch", existingName: ownerName || `User ${owner}`, existingUserId: Number(owner) };
}

/** Makes the person at this machine responsible for the card, unless somebody else is. */
export async function stampPrimary(
  ctx: Pick<AgentsContext, "teamwork" | "getCloudConfig">,
  session: CardSession,
): Promise<void> {
  await (await preparePrimary(ctx, session, "starting"))();
}

/** Fails where the card is somebody else's, and gives what writes the name. Until then nothing is changed. */
export async function preparePrimary(
  ctx: Pick<AgentsContext, "teamwork" | "getCloudConfig">,
  session: CardSession,
  before: "starting" | "resuming",
): Promise<() => Promise<void>> {
  const stamp = teamworkFlags(session.project).assignees
    ? await findTeamworkStamp(ctx, session, before)
    : null;
  return stamp ?? (() => stampOwner(ctx, session));
}

/**
 * Names the person at this machine on a card that names nobody. Its agent needs that: others would take such a card for
 * free, and the agent would end with it.
 */
async function stampOwner(
  ctx: Pick<AgentsContext, "getCloudConfig">,
  { card, cardId, board }: CardSession,
): Promise<void> {
  const cloud = card.primaryAssigneeName ? null : ctx.getCloudConfig();
  if (!cloud) return;
  const write = ({ name, sub }: TokenOwner) =>
    board.updateCard(cardId, { primaryAssigneeName: name, ...(sub ? { primaryAssigneeSub: sub } : {}) });
  const person = await tokenOwner(cloud);
  if (person) await write(person);
  else inBackground("board", `${cardId} has nobody responsible for it`, writeLater());

  async function writeLater(): Promise<void> {
    for (let tries = 0; cloud && tries < LATER_TRIES; tries++) {
      if (hasSaidOwner(cloud)) return;
      await wait(Math.min(LATER_FIRST_MS * 2 ** tries, LATER_MAX_MS), { unref: true });
      const later = await tokenOwner(cloud);
      if (!later) continue;
      const now = await board.getCard(cardId);
      if (now && !now.primaryAssigneeName) await write(later);
      return;
    }
  }
}

/** The same where Teamwork knows the people. Null where it names nobody, as when it is not connected here. */
async function findTeamworkStamp(
  ctx: Pick<AgentsContext, "teamwork">,
  { card, cardId, board }: CardSession,
  before: "starting" | "resuming",
): Promise<(() => Promise<void>) | null> {
  const decision = decidePrimaryStamp(card, await ctx.teamwork.me().catch(() => null));
  if (decision.kind === "mismatch") {
    const { existingName, existingUserId } = decision;
    throw new Refusal(`Primary is ${existingName}. Take over before ${before}.`, {
      cause: { type: "PRIMARY_MISMATCH", existingName, existingUserId },
    });
  }
  if (decision.kind === "proceed") {
    return (card.primaryAssigneeUserId ?? null) === null ? null : async () => undefined;
  }
  const { userId: primaryAssigneeUserId, name: primaryAssigneeName } = decision;
  return async () => {
    // A subject that is still there may be somebody else's.
    await board.updateCard(cardId, {
      primaryAssigneeUserId,
      primaryAssigneeName,
      primaryAssigneeSub: undefined,
    });
  };
}

/** Whether start-all may start a card for this person. It takes over nothing. */
export function isAssignedTo(card: PrimaryOwner, person: Person | null): boolean {
  const owner = Number.parseInt(String(card.primaryAssigneeUserId ?? ""), 10);
  return Number.isNaN(owner) || owner === person?.id;
}

/** Who is responsible for a card, when the team cloud knows that as somebody else than the person at this machine. */
export async function otherOwnerOf(
  ctx: Pick<AgentsContext, "getCloudConfig">,
  card: Pick<Card, "primaryAssigneeUserId" | "primaryAssigneeName" | "primaryAssigneeSub">,
): Promise<string | null> {
  const { primaryAssigneeUserId: teamworkId, primaryAssigneeName: name, primaryAssigneeSub: sub } = card;
  const cloud = ctx.getCloudConfig();
  // Teamwork may know the same person by another name.
  if (!name || !cloud || (teamworkId ?? null) !== null) return null;
  const person = await tokenOwner(cloud);
  if (!person) return null;
  return (sub && person.sub ? sub === person.sub : name === person.name) ? null : name;
}

interface TokenOwner {
  name: string;
  sub: string | null;
}

const WHOAMI_LIMIT_MS = 2_500;
const LATER_FIRST_MS = 250;
const LATER_MAX_MS = 30_000;
const LATER_TRIES = 30;
const owners = new Map<string, TokenOwner | null>();

const keyOf = ({ workersUrl, apiToken }: CloudAccess) =>
  `${withoutTrailingSlashes(workersUrl)} ${tokenFingerprint(apiToken)}`;

const hasSaidOwner = (cloud: CloudAccess) => owners.has(keyOf(cloud));

/** Whose the machine's token is; null when that has no name or the cloud does not say. */
export async function tokenOwner(cloud: CloudAccess): Promise<TokenOwner | null> {
  const key = keyOf(cloud);
  const known = owners.get(key);
  if (known !== undefined) return known;
  try {
    const request = { silenceMs: WHOAMI_LIMIT_MS };
    const answer = await askCloud({ ...cloud }, "/api/whoami", anObject(), request);
    const name = textOf(answer.name).trim();
    const owner = name ? { name, sub: textOf(answer.quellanSub) || null } : null;
    owners.set(key, owner);
    return owner;
  } catch {
    return null;
  }
}
