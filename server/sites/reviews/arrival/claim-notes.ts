import { withoutTrailingSlashes } from "../../../../common/without-end.js";
import type { CloudAccess } from "../../../store/context.js";
import { readStateFile, UNCHANGED } from "../../../store/json-file.js";
import { getFeedbackClaimsPath } from "../../../store/paths.js";
import { updateProjectFile } from "../../../store/projects/project-file.js";

/** Long enough for another machine to make the card, should it have been granted the claim in between. */
const MAYBE_OURS_MS = 60_000;
/** For a machine that claimed and never came back. Two cards are better than none. */
const GIVEN_UP_MS = 15 * 60_000;
/** So that those who wait for the same one don't take it in the same second. */
const SPREAD_MS = 5 * 60_000;
/** How long a review waits for the machine that has its design. */
const LEFT_TO_OTHERS_MS = 24 * 60 * 60_000;

interface ClaimNote {
  /** It was asked for, and the answer is not known. */
  isAsked?: true;
  isGranted?: true;
  /** When this machine makes the card all the same, though the claim is refused. */
  takeAt?: number;
  /** When this machine first saw it, and left it to the one that has the design. */
  seenAt?: number;
}

interface ClaimNotes {
  /** Whose reviews these are. */
  cloud: string;
  claims: Record<string, ClaimNote>;
}

/**
 * What this machine knows of the claims that the team cloud grants once. It is written down before each question: an
 * answer can get lost, and nobody is granted the claim again.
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

  /** Whether this machine is to make the card. Fails where nobody knows; then the review is offered again. */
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

  /** Whether nobody has taken a review whose design is not here, though there was time. */
  async isLeftOver(id: string, now = Date.now()): Promise<boolean> {
    const { seenAt, ...asked } = (await this.read())[id] ?? {};
    // Whoever has begun to take it goes on.
    if (Object.keys(asked).length > 0) return true;
    if (seenAt === undefined) await this.note(id, { seenAt: now });
    return now >= (seenAt ?? now) + LEFT_TO_OTHERS_MS;
  }

  /** Forgets all but those that are still open. */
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
