import { userInfo } from "node:os";
import type { Card } from "../../../common/records/board.js";
import type { ProjectMeta } from "../../../common/records/project.js";
import type { CardOwner } from "../../../common/records/session.js";
import { inBackground } from "../../lib/in-background.js";
import { wait } from "../../lib/wait.js";
import { isOwnerKnown, tokenOwner } from "../../store/cloud/token-owner.js";
import type { CloudAccess } from "../../store/context.js";
import type { AgentsContext } from "../context.js";
import { gitRead } from "../git/run-git.js";
import type { CardSession } from "../session/card-session.js";
import { isSameOwner, ownerOf } from "./card-owner.js";

const LATER_FIRST_MS = 250;
const LATER_MAX_MS = 30_000;
const LATER_TRIES = 30;

type Context = Pick<AgentsContext, "getCloudConfig">;

/** What to do with a name that the team cloud reports later. */
export interface LateName {
  /** Records the name before it is written on the card. By default, in the record of the card's session. */
  noteLater?(person: CardOwner): Promise<unknown>;
  /** Writes the name, unless the card was given back in the meantime. */
  whileTaken?(write: () => Promise<unknown>): Promise<unknown>;
}

interface Writing extends LateName {
  /** Whether to replace an earlier name on a shared card. */
  replaces: boolean;
}

/**
 * Names this machine's user on a card, so that others know whose work it is. Returns the names that the card may have
 * from then on. A shared card always gets a name: until the team cloud reports one, that of git or of the computer.
 */
export async function writeOwner(
  ctx: Context,
  session: CardSession,
  { replaces, ...late }: Writing,
): Promise<CardOwner[]> {
  const { card, board, project } = session;
  const cloud = ctx.getCloudConfig();
  const earlier = ownerOf(card);
  if (earlier && !(replaces && project.cloudSynced)) return [];
  if (!cloud && !project.cloudSynced) return [];
  const { owner: own, isSure } = await (project.cloudSynced ? nameHere(ctx, project) : nameSoon(cloud));
  const written = isSure ? undefined : (await session.sessions.get(card.id))?.takenAs;
  // Keep a name that the team cloud reported earlier, because it is better than git's.
  const known = earlier && written?.some((name) => isSameOwner(name, earlier)) ? earlier : null;
  const owner = known ?? (isSure || project.cloudSynced ? own : null);
  if (owner && !(earlier && isSameOwner(earlier, owner))) await writeName(board, card.id, owner);
  const names = owner ? [owner] : [];
  if (cloud && !isSure) {
    writeLater(session, {
      ...late,
      cloud,
      names,
      isOurs(now) {
        const other = ownerOf(now);
        return !other || names.some((name) => isSameOwner(name, other));
      },
      write: (person) => writeName(board, card.id, person),
    });
  }
  return names;
}

export function writeName(
  board: CardSession["board"],
  cardId: string,
  owner: CardOwner | null,
): Promise<unknown> {
  // Replace `sub` as well, because the old one may belong to somebody else.
  return board.updateCard(cardId, { primaryAssigneeName: owner?.name, primaryAssigneeSub: owner?.sub });
}

/**
 * Returns the user's name from the team cloud, but waits only briefly for it. Nobody else reads the names on a local
 * board, so its agents shouldn't have to wait.
 */
async function nameSoon(cloud: CloudAccess | null): Promise<{ owner: CardOwner | null; isSure: boolean }> {
  const owner = cloud && (await Promise.race([tokenOwner(cloud), wait(LATER_FIRST_MS).then(() => null)]));
  return { owner, isSure: owner !== null };
}

/** The name that this machine writes on a card. `isSure` means that it is from the team cloud. */
export async function nameHere(
  { getCloudConfig }: Context,
  { repoPath }: Pick<ProjectMeta, "repoPath">,
): Promise<{ owner: CardOwner; isSure: boolean }> {
  const cloud = getCloudConfig();
  const person = cloud && (await tokenOwner(cloud));
  if (person) return { owner: person, isSure: true };
  const found = repoPath ? await gitRead(repoPath, ["config", "user.name"]).catch(() => null) : null;
  return { owner: { name: found?.stdout.trim() || userInfo().username || "Somebody" }, isSure: false };
}

interface LateWriting extends LateName {
  cloud: CloudAccess;
  names: CardOwner[];
  /** Whether nobody else has taken the card in the meantime. */
  isOurs(now: Readonly<Card>): boolean;
  write(person: CardOwner): Promise<unknown>;
}

/** Writes the user's name as soon as the team cloud reports it. */
export function writeLater(session: CardSession, writing: LateWriting): void {
  inBackground(
    "board",
    `${session.cardId} may have nobody responsible for it`,
    waitAndWrite(session, writing),
  );
}

async function waitAndWrite(
  { cardId, board, sessions }: CardSession,
  {
    cloud,
    names,
    noteLater = (person) => sessions.addTakenAs(cardId, [person]),
    whileTaken = (writeIt) => writeIt(),
    isOurs,
    write,
  }: LateWriting,
): Promise<void> {
  for (let tries = 0; tries < LATER_TRIES; tries++) {
    await wait(Math.min(LATER_FIRST_MS * 2 ** tries, LATER_MAX_MS), { unref: true });
    const person = await tokenOwner(cloud);
    if (!person) {
      if (isOwnerKnown(cloud)) return;
      continue;
    }
    const now = await board.getCard(cardId);
    if (!now || !isOurs(now)) return;
    await whileTaken(async () => {
      // Record the name first, otherwise the card would briefly seem to be taken over.
      names.push(person);
      await noteLater(person);
      await write(person);
    });
    return;
  }
}
