import { randomUUID } from "node:crypto";
import { readdir, rm } from "node:fs/promises";
import { setImmediate as nextTurn } from "node:timers/promises";
import { ownValue } from "../../../common/json.js";
import { pruneBoards, ROOT_BOARD, reachableBoards } from "../../../common/lab/board-tree.js";
import { assertBoardFits } from "../../../common/lab/check-board.js";
import { MAX_BLUEPRINTS, MAX_PENDING_PROPOSALS, MAX_STACK_CHARACTERS } from "../../../common/lab/limits.js";
import { uniqueBlueprintSlug } from "../../../common/lab/slug.js";
import {
  type Blueprint,
  type BlueprintBoard,
  type BlueprintProposal,
  blueprintIdSchema,
  blueprintProposalSchema,
  blueprintSchema,
  type ProposalInput,
  type WriteMode,
} from "../../../common/records/blueprint.js";
import { mergeEdits } from "../../lib/edits/merge-edits.js";
import { isMissing } from "../../lib/file-error.js";
import { KeyedQueue } from "../../lib/keyed-queue.js";
import { errorMessage, logWarning } from "../../lib/log.js";
import { RpcError } from "../../lib/rpc-error.js";
import { UNCHANGED, updateJsonFile, writeJsonFile } from "../../store/json-file.js";
import { getBlueprintImageTmpDir, getBlueprintPath, getBlueprintsDir } from "../../store/paths.js";
import { frozen, StateCache } from "../../store/state-cache.js";
import type { ProposalOutcome } from "../boards/apply-proposal.js";
import {
  type CustomTypeInput,
  queuedProposal,
  takeProposal,
  withCustomType,
  withNodeCopy,
  withoutCustomType,
  withProposal,
} from "./edits.js";
import { commitBoard, stepHistory, withBoards } from "./history.js";
import { withDrawn } from "./join-drawn.js";
import { checkStored, isCurrent, nextStamp, outlineOf, type StoredBlueprint } from "./stored-blueprint.js";

/** Thrown if the blueprint has changed since the caller read it. */
export class StaleBlueprintError extends RpcError {
  override name = "StaleBlueprintError";

  constructor(
    readonly expectedUpdatedAt: string,
    readonly actualUpdatedAt: string,
  ) {
    super("CONFLICT", "This blueprint changed since this view loaded — reload before saving again");
  }
}

/** The changed record; null if there is nothing to write. */
type ChangedBlueprint = StoredBlueprint | null;
type Edit = (blueprint: StoredBlueprint, now: string) => ChangedBlueprint | Promise<ChangedBlueprint>;

/**
 * The key of the queue for changes that first check all blueprints. To avoid deadlocks, always enter this queue before
 * that of a single blueprint.
 */
const SLUG_CHAIN_KEY = "__syncslug__";

const isBlueprintId = (id: string) => blueprintIdSchema.safeParse(id).success;

/**
 * The library of architecture boards, with one file per blueprint. The returned records are shared and therefore
 * frozen. The steps in their histories are empty, because callers only count them.
 */
export class BlueprintStore {
  private readonly chains = new KeyedQueue();
  private readonly caches = new Map<string, StateCache<Blueprint>>();
  /**
   * When each board was last changed, by blueprint. If a board hasn't changed since the server started, this is the
   * time of the whole blueprint's last change, because nothing more exact is stored.
   */
  private readonly boardChanges = new Map<string, Map<string, string>>();
  /** Blueprints whose last read failed. That is already logged, so it isn't logged again. */
  private readonly unreadable = new Set<string>();

  async create(name: string, linkedDir: string): Promise<Blueprint> {
    return this.chains.run(SLUG_CHAIN_KEY, async () => {
      await this.assertRoom();
      const now = new Date().toISOString();
      const boards = { [ROOT_BOARD]: { nodes: [], edges: [] } };
      const record = { id: randomUUID(), name, linkedDir, boards, createdAt: now, updatedAt: now };
      const blueprint = blueprintSchema.parse(record);
      await writeJsonFile(getBlueprintPath(blueprint.id), blueprint);
      return frozen(blueprint);
    });
  }

  /** Adds a complete record from elsewhere, unless the library already has one with this id. */
  async adopt(blueprint: Blueprint): Promise<{ adopted: boolean }> {
    const record = blueprintSchema.parse(blueprint);
    const path = getBlueprintPath(record.id);
    return this.chains.run(SLUG_CHAIN_KEY, () =>
      this.chains.run(record.id, async () => {
        let adopted = false;
        await updateJsonFile<object>(path, async (stored) => {
          // Throw if the stored blueprint can't be read, because it must not be replaced by an older copy.
          if (stored) checkStored(stored, path);
          else await this.assertRoom();
          adopted = !stored;
          return stored ? UNCHANGED : record;
        });
        return { adopted };
      }),
    );
  }

  get(id: string): Promise<Blueprint | null> {
    return this.read(id).catch(() => null);
  }

  /**
   * Returns a blueprint. Null if there is none with this id. Throws if its file can't be read, so that a user who is
   * drawing doesn't think that it was deleted.
   */
  async read(id: string): Promise<Blueprint | null> {
    if (!isBlueprintId(id)) return null;
    try {
      const blueprint = await this.cacheOf(id).read();
      this.unreadable.delete(id);
      return blueprint && frozen(blueprint);
    } catch (error) {
      if (!this.unreadable.has(id)) logWarning("labs", errorMessage(error));
      this.unreadable.add(id);
      throw error;
    }
  }

  /** Returns all blueprints that can be read, the most recently changed first. */
  async list(): Promise<Blueprint[]> {
    const names = await readdir(getBlueprintsDir()).catch((error: unknown) => {
      if (isMissing(error)) return [];
      throw error;
    });
    const ids = names.filter((name) => name.endsWith(".json")).map((name) => name.slice(0, -".json".length));
    const found = await Promise.all(ids.map((id) => this.get(id)));
    return found
      .filter((blueprint) => blueprint !== null)
      .sort((a, b) => (a.updatedAt < b.updatedAt ? 1 : a.updatedAt > b.updatedAt ? -1 : 0));
  }

  async rename(id: string, name: string): Promise<Blueprint> {
    if (!name.trim()) throw new Error("Design name cannot be empty");
    return this.change(id, (blueprint) => ({ ...blueprint, name }));
  }

  async setLinkedDir(id: string, linkedDir: string): Promise<Blueprint> {
    if (!linkedDir.trim()) throw new Error("Linked directory cannot be empty");
    return this.change(id, (blueprint) => ({ ...blueprint, linkedDir }));
  }

  /**
   * `began` is the text as it was when the user started editing. With it, changes that others have made since then are
   * kept.
   */
  async setStack(id: string, text: string, began?: string): Promise<Blueprint> {
    const typed = { stack: text.trimEnd() };
    return this.change(id, async (blueprint) => {
      const changed = await mergeEdits(blueprint, typed, began === undefined ? undefined : { stack: began });
      if (changed.stack.length > MAX_STACK_CHARACTERS) {
        throw new Error(`Stack is longer than ${MAX_STACK_CHARACTERS} characters`);
      }
      return changed;
    });
  }

  setWriteMode(id: string, writeMode: WriteMode): Promise<Blueprint> {
    return this.change(id, (blueprint) => ({ ...blueprint, writeMode }));
  }

  /**
   * Chooses the name of the blueprint's files in the repository, unless it already has one. The name is unique in the
   * library.
   */
  ensureSyncSlug(id: string): Promise<Blueprint> {
    return this.chains.run(SLUG_CHAIN_KEY, async () => {
      const known = await this.get(id);
      if (known?.syncSlug) return known;
      const others = (await this.list()).filter((other) => other.id !== id);
      const taken = new Set(others.flatMap(({ syncSlug }) => syncSlug ?? []));
      return this.change(id, (blueprint) =>
        blueprint.syncSlug ? null : { ...blueprint, syncSlug: uniqueBlueprintSlug(blueprint.name, taken) },
      );
    });
  }

  /** Deletes a blueprint. Its files in the repository stay. */
  async remove(id: string): Promise<void> {
    if (!isBlueprintId(id)) return;
    await this.chains.run(id, async () => {
      await rm(getBlueprintPath(id), { force: true });
      await rm(getBlueprintImageTmpDir(id), { recursive: true, force: true });
      this.caches.delete(id);
      this.boardChanges.delete(id);
    });
  }

  /**
   * Saves a board. `began` is the board as the user last received it. With it, only applies what the user has changed
   * since then. Without it, refuses an outdated `expectedUpdatedAt`, so that nobody's work is overwritten.
   */
  saveBoard(
    id: string,
    key: string,
    board: BlueprintBoard,
    expectedUpdatedAt?: string,
    began?: BlueprintBoard,
  ): Promise<Blueprint> {
    return this.change(id, (blueprint, now) => {
      if (began) {
        const since = expectedUpdatedAt ?? now;
        return withDrawn(blueprint, key, { began, board }, now, (nodeId) =>
          this.isDrawnInside(blueprint, nodeId, since),
        );
      }
      if (expectedUpdatedAt !== undefined && !isCurrent(blueprint, expectedUpdatedAt)) {
        throw new StaleBlueprintError(expectedUpdatedAt, blueprint.updatedAt);
      }
      assertBoardFits(blueprint.boards, key, board);
      return commitBoard(blueprint, key, board, now);
    });
  }

  private isDrawnInside(blueprint: StoredBlueprint, nodeId: string, since: string): boolean {
    const { boards } = blueprint;
    if (!Object.hasOwn(boards, nodeId)) return false;
    const changes = this.changesOf(blueprint);
    return [...reachableBoards(boards, nodeId)].some((key) => (changes.get(key) ?? "") > since);
  }

  private changesOf({ id, boards, updatedAt, changedAt = updatedAt }: StoredBlueprint): Map<string, string> {
    const known = this.boardChanges.get(id);
    const changes = known ?? new Map(Object.keys(boards).map((key) => [key, changedAt]));
    this.boardChanges.set(id, changes);
    return changes;
  }

  async undoBoard(id: string, key: string): Promise<{ blueprint: Blueprint; undone: boolean }> {
    const { blueprint, moved } = await this.step(id, key, "undo");
    return { blueprint, undone: moved };
  }

  async redoBoard(id: string, key: string): Promise<{ blueprint: Blueprint; redone: boolean }> {
    const { blueprint, moved } = await this.step(id, key, "redo");
    return { blueprint, redone: moved };
  }

  private async step(id: string, key: string, direction: "undo" | "redo") {
    let moved = false;
    const blueprint = await this.change(id, (blueprint, now) => {
      const changed = stepHistory(blueprint, key, direction, now);
      moved = changed !== null;
      return changed;
    });
    return { blueprint, moved };
  }

  async deleteBoard(id: string, key: string): Promise<Blueprint> {
    if (key === ROOT_BOARD) throw new Error("Cannot delete the root board");
    return this.change(id, (blueprint) => {
      const others = Object.entries(blueprint.boards).filter(([other]) => other !== key);
      return withBoards(blueprint, pruneBoards(Object.fromEntries(others)));
    });
  }

  async duplicateNode(
    id: string,
    key: string,
    nodeId: string,
  ): Promise<{ blueprint: Blueprint; newNodeId: string }> {
    let newNodeId = "";
    const blueprint = await this.change(id, (stored, now) => {
      const copied = withNodeCopy(stored, key, nodeId, now);
      newNodeId = copied.newNodeId;
      return copied.blueprint;
    });
    return { blueprint, newNodeId };
  }

  async propose(
    id: string,
    input: ProposalInput,
  ): Promise<{ blueprint: Blueprint; proposal: BlueprintProposal; skipped: string[] }> {
    let queued = { proposal: mintProposal(input), skipped: [] as string[] };
    const blueprint = await this.changeQueue(id, (stored) => {
      queued = queuedProposal(stored, queued.proposal);
      const proposals = [...stored.proposals, queued.proposal].slice(-MAX_PENDING_PROPOSALS);
      return { ...stored, proposals };
    });
    return { blueprint, ...queued };
  }

  /** Applies a proposal at once, for a blueprint that agents may change directly. */
  applyProposalNow(id: string, input: ProposalInput): Promise<ProposalOutcome & { blueprint: Blueprint }> {
    const proposal = mintProposal(input);
    return this.apply(id, (blueprint) => ({ blueprint, proposal }));
  }

  /** Applies a proposal and removes it from the queue. If it can't be applied, throws and leaves it in the queue. */
  acceptProposal(id: string, proposalId: string): Promise<ProposalOutcome & { blueprint: Blueprint }> {
    return this.apply(id, (blueprint) => takeProposal(blueprint, proposalId));
  }

  rejectProposal(id: string, proposalId: string): Promise<Blueprint> {
    return this.changeQueue(id, (blueprint) => takeProposal(blueprint, proposalId).blueprint);
  }

  private async apply(
    id: string,
    take: (stored: StoredBlueprint) => { blueprint: StoredBlueprint; proposal: BlueprintProposal },
  ): Promise<ProposalOutcome & { blueprint: Blueprint }> {
    let outcome: ProposalOutcome = { applied: [], skipped: [] };
    const changed = await this.change(id, (stored, now) => {
      const taken = take(stored);
      const { blueprint, applied, skipped } = withProposal(taken.blueprint, taken.proposal, now);
      outcome = { applied, skipped };
      return blueprint;
    });
    return { blueprint: changed, ...outcome };
  }

  addCustomType(id: string, input: CustomTypeInput): Promise<Blueprint> {
    return this.change(id, (blueprint) => withCustomType(blueprint, input));
  }

  removeCustomType(id: string, customTypeId: string): Promise<Blueprint> {
    return this.change(id, (blueprint) => withoutCustomType(blueprint, customTypeId));
  }

  /**
   * Changes only the queue of proposals. Keeps `changedAt`, so that users who are drawing at the same time can still
   * save their boards.
   */
  private changeQueue(id: string, edit: (blueprint: StoredBlueprint) => StoredBlueprint): Promise<Blueprint> {
    return this.write(id, (blueprint, updatedAt) => {
      const { changedAt = blueprint.updatedAt } = blueprint;
      return { ...edit(blueprint), updatedAt, changedAt };
    });
  }

  /** Changes a blueprint. Use `changeQueue` if only the queue of proposals changes. */
  private change(id: string, edit: Edit): Promise<Blueprint> {
    return this.write(id, async (blueprint, now) => {
      const changed = await edit(blueprint, now);
      return changed && { ...changed, updatedAt: now, changedAt: now };
    });
  }

  private write(id: string, edit: Edit): Promise<Blueprint> {
    return this.chains.run(id, async () => {
      if (!isBlueprintId(id)) throw notFound(id);
      const path = getBlueprintPath(id);
      let blueprint: StoredBlueprint | undefined;
      const { signature } = await updateJsonFile<object>(path, async (stored) => {
        if (!stored) throw notFound(id);
        // With a long history, reading and writing the file both take a while, so let other work run in between.
        await nextTurn();
        const current = checkStored(stored, path);
        const now = nextStamp(current);
        const changed = await edit(current, now);
        blueprint = changed ?? current;
        if (changed) this.noteChanges(current, changed, now);
        return changed ?? UNCHANGED;
      });
      if (!blueprint) throw notFound(id);
      const value = frozen(outlineOf(blueprint));
      this.cacheOf(id).keep({ value, signature });
      return value;
    });
  }

  private noteChanges(before: StoredBlueprint, { boards }: StoredBlueprint, now: string): void {
    const changes = this.changesOf(before);
    for (const key of Object.keys(boards))
      if (ownValue(before.boards, key) !== boards[key]) changes.set(key, now);
  }

  private cacheOf(id: string): StateCache<Blueprint> {
    const path = getBlueprintPath(id);
    const cache =
      this.caches.get(id) ??
      new StateCache<Blueprint>(
        () => path,
        (stored) => outlineOf(checkStored(stored, path)),
      );
    this.caches.set(id, cache);
    return cache;
  }

  private async assertRoom(): Promise<void> {
    if ((await this.list()).length >= MAX_BLUEPRINTS) {
      throw new Error(`Blueprint library is full (${MAX_BLUEPRINTS} max)`);
    }
  }
}

function notFound(id: string): Error {
  return new Error(`Design not found: ${id}`);
}

function mintProposal(input: ProposalInput): BlueprintProposal {
  return blueprintProposalSchema.parse({ ...input, id: randomUUID(), createdAt: new Date().toISOString() });
}
