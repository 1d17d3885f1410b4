import { withoutTrailingSlashes } from "../../../../common/without-end.js";
import type { CloudAccess } from "../../../store/context.js";
import { readStateFile, UNCHANGED } from "../../../store/json-file.js";
import { getFeedbackClaimsPath } from "../../../store/paths.js";
import { updateProjectFile } from "../../../store/projects/project-file.js";

/**
 * How long to wait before creating a review's card although the claim was refused, if an earlier claim by this machine
 * got no answer. That one may have been granted, but another machine may also have the claim and be creating the card.
 */
const MAYBE_OURS_MS = 60_000;
/**
 * If the machine that claimed a review has created no card after this time, another machine creates it. Two cards are
 * better than none.
 */
const GIVEN_UP_MS = 15 * 60_000;
/**
 * A random part of this time is added to `GIVEN_UP_MS`, so that several waiting machines don't take over a review at
 * the same time.
 */
const SPREAD_MS = 5 * 60_000;
/** How long a review is left to the machine that has its design. After that, any machine may create the card. */
const LEFT_TO_OTHERS_MS = 24 * 60 * 60_000;

interface ClaimNote {
  /** Whether this machine has asked for the claim and doesn't know the answer. */
  isAsked?: true;
  isGranted?: true;
  /** When this machine creates the card anyway, although the claim was refused. */
  takeAt?: number;
  /** When this machine first saw the review and left it to the one that has the design. */
  seenAt?: number;
}

interface ClaimNotes {
  /** The address of the team cloud that has these reviews. */
  cloud: string;
  claims: Record<string, ClaimNote>;
}

/**
 * Remembers which reviews this machine has claimed. The team cloud grants each claim only once, so the request is noted
 * first, in case its answer gets lost.
 */
export class FeedbackClaims {
  private readonly path: string;
  private readonly cloud: string;

  constructor(
    private readonly slug: string,
    { workersUrl }: CloudAccess,
  ) {
    this.path = getFeedbackClaimsPath(slug);
    this.cloud = withoutTrailingSlashes(workersUrl);
  }

  /**
   * Returns whether this machine should create the card. Throws if that is unknown; the review is then offered again.
   */
  async claim(id: string, ask: () => Promise<boolean>, now = Date.now()): Promise<boolean> {
    const before = (await this.read())[id] ?? {};
    if (before.isGranted) return true;
    await this.note(id, { ...before, isAsked: true });
    if (await ask()) {
      await this.note(id, { isGranted: true });
      return true;
    }
    const waitMs = before.isAsked ? MAYBE_OURS_MS : GIVEN_UP_MS + Math.random() * SPREAD_MS;
    const takeAt = before.takeAt ?? now + waitMs;
    const { isAsked } = before;
    await this.note(id, { ...(isAsked && { isAsked }), takeAt });
    return now >= takeAt;
  }

  /**
   * Whether this machine may take a review although it doesn't have the design, because no other machine has taken it
   * in time.
   */
  async isLeftOver(id: string, now = Date.now()): Promise<boolean> {
    const { seenAt, ...asked } = (await this.read())[id] ?? {};
    // Return true if this machine has already asked for the claim, because it may have been granted.
    if (Object.keys(asked).length > 0) return true;
    if (seenAt === undefined) await this.note(id, { seenAt: now });
    return now >= (seenAt ?? now) + LEFT_TO_OTHERS_MS;
  }

  /** Deletes the notes on reviews that are no longer open. */
  async keep(openIds: readonly string[]): Promise<void> {
    const known = Object.keys(await this.read());
    if (known.every((id) => openIds.includes(id))) return;
    await this.change((claims) =>
      Object.fromEntries(Object.entries(claims).filter(([id]) => openIds.includes(id))),
    );
  }

  private async read(): Promise<ClaimNotes["claims"]> {
    return this.ofThisCloud((await readStateFile<ClaimNotes>(this.path)).value);
  }

  private async note(id: string, note: ClaimNote): Promise<void> {
    await this.change((claims) => ({ ...claims, [id]: note }));
  }

  private async change(edit: (claims: ClaimNotes["claims"]) => ClaimNotes["claims"]): Promise<void> {
    await updateProjectFile<ClaimNotes>(this.slug, this.path, (stored) => {
      const claims = edit(this.ofThisCloud(stored));
      return stored || Object.keys(claims).length > 0 ? { cloud: this.cloud, claims } : UNCHANGED;
    });
  }

  private ofThisCloud(stored: ClaimNotes | null): ClaimNotes["claims"] {
    return stored?.cloud === this.cloud ? stored.claims : {};
  }
}
