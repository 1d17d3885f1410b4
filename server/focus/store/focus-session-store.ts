/*
 * Reads, changes and deletes the records of Focus sessions, along with their chats and images. A
 * typical change goes through `mutate`, which waits for its turn in the session's queue and then
 * lets `edit` apply a small function to the record. Methods that also read, merge or handle other
 * files put the whole job in the queue with `serialize` and call `edit` inside it. Such a job must
 * not wait for `mutate` or another queued method with the same id, because that one would be
 * waiting behind it. The rules for the single lists are in the imported modules, which change the
 * session in place.
 */
import { randomUUID } from "node:crypto";
import { rm } from "node:fs/promises";
import {
  type FocusBookmark,
  type FocusCardLink,
  type FocusChecklistItem,
  type FocusChild,
  type FocusChildExchange,
  type FocusClip,
  type FocusInjection,
  type FocusNote,
  type FocusSession,
  type FocusSetupPatch,
  focusSessionSchema,
  type LocalChatMessage,
  MAX_CHILDREN,
} from "../../../common/records/focus-session.js";
import type { UnloggedTime } from "../../../common/time/entries.js";
import { mergeEdits } from "../../lib/edits/merge-edits.js";
import { KeyedQueue } from "../../lib/keyed-queue.js";
import { ensureDir } from "../../store/json-file.js";
import { getFocusMcpConfigPath, getFocusSessionDir } from "../../store/paths.js";
import { isBlankSession } from "./blank-session.js";
import {
  appendExchange,
  appendMessages,
  childHistoryPath,
  readExchanges,
  readMessages,
} from "./chat-files.js";
import * as clips from "./clips.js";
import { copyAssets, copyOf } from "./copy-session.js";
import { findMember, removeMember } from "./find-member.js";
import * as notes from "./notes.js";
import * as reviews from "./review-comments.js";
import * as prompts from "./saved-prompts.js";
import { SessionFiles } from "./session-files.js";
import { applySetup, mergeSetup } from "./setup.js";
import { sheetHours } from "./sheet-hours.js";
import * as times from "./time-entries.js";

const MAX_EARLIER_CONVERSATIONS = 20;

/**
 * Edits the session in place, and its result isn't used. It has to be synchronous, so anything
 * that needs waiting is done before the edit. If it throws, the change is refused.
 */
type Change = (session: FocusSession, now: string) => void;

/**
 * All sessions in Focus. Only this class writes their records and chats, and it makes the changes to a session one
 * after another. The returned sessions are shared and frozen.
 */
export class FocusSessionStore {
  private readonly files = new SessionFiles();
  private readonly chains = new KeyedQueue();

  /**
   * Runs a job in the queue of one session. Whatever the job reads can't be changed by this
   * store's other queued jobs until it has finished.
   */
  serialize<T>(id: string, job: () => Promise<T> | T): Promise<T> {
    return this.chains.run(id, job);
  }

  get(id: string): Promise<FocusSession | null> {
    return this.files.read(id);
  }

  /** Returns all sessions, the most recently changed one first. */
  async list(): Promise<FocusSession[]> {
    const sessions = await this.files.readAll();
    // ISO times sort as strings. If `a` is newer, this gives 0 - 1 = -1 and puts it first, and
    // equal times give 0.
    return sessions.sort((a, b) => Number(a.updatedAt < b.updatedAt) - Number(a.updatedAt > b.updatedAt));
  }

  damaged(): Promise<string[]> {
    return this.files.damaged();
  }

  create(): Promise<FocusSession> {
    return this.createFromFields({});
  }

  async createFrom(name: string, setup: Partial<FocusSession>): Promise<FocusSession> {
    // The name comes after the setup, so that the unique one wins over a name in there.
    return this.createFromFields({ ...setup, name: await this.uniqueName(name) });
  }

  private async createFromFields(fields: Partial<FocusSession>): Promise<FocusSession> {
    const now = new Date().toISOString();
    // The id and times come last, so that the given fields can't replace them. The schema checks
    // the result and fills in the defaults, which is why `create` can pass an empty object.
    const session = focusSessionSchema.parse({ ...fields, id: randomUUID(), createdAt: now, updatedAt: now });
    await ensureDir(getFocusSessionDir(session.id));
    return this.files.create(session);
  }

  duplicate(id: string): Promise<FocusSession> {
    // Waits in the queue of the source, so that it can't be edited or deleted by this store
    // between reading its record and copying its images.
    return this.serialize(id, async () => {
      const source = await this.existing(id);
      // A session without a name gives a copy without one, rather than one called " (copy)".
      const name = source.name ? await this.uniqueName(`${source.name} (copy)`) : "";
      const copy = copyOf(source, randomUUID(), name, new Date().toISOString());
      await ensureDir(getFocusSessionDir(copy.id));
      // The images come before the record, so that the copy isn't listed until its prompts have
      // their images. If copying fails, no record is created.
      await copyAssets(id, copy.id);
      return this.files.create(copy);
    });
  }

  mutate(id: string, change: Change): Promise<FocusSession> {
    return this.serialize(id, () => this.edit(id, change));
  }

  /**
   * Changes the record without queueing, so call it only from a job that `serialize` runs. The
   * time is taken when the change is applied, not when it was requested.
   */
  private edit(id: string, change: Change): Promise<FocusSession> {
    return this.files.change(id, (session) => change(session, new Date().toISOString()));
  }

  private async existing(id: string): Promise<FocusSession> {
    const session = await this.get(id);
    if (!session) throw new Error(`Focus session not found: ${id}`);
    return session;
  }

  /**
   * Changes the setup. Null removes a field. `began` has the values from when the user started editing, so that other
   * changes to these fields since then are kept.
   */
  async updateSetup(id: string, typed: FocusSetupPatch, began?: FocusSetupPatch): Promise<FocusSession> {
    // The trimmed name is used only for the check. An empty or missing name skips it, since any
    // number of sessions may be unnamed.
    const name = typed.name?.trim();
    if (name) await this.assertNameFree(name, id);
    return this.serialize(id, async () => {
      // The merge needs the current values. They are read in the same job as the edit, so that no
      // other queued change gets in between.
      const patch = began ? await mergeSetup(await this.existing(id), typed, began) : typed;
      return this.edit(id, (session) => applySetup(session, patch));
    });
  }

  async assertNameFree(name: string, ownId: string): Promise<void> {
    // Leaves out the session itself, so that it can keep its name or change only its case.
    const others = (await this.list()).filter((session) => session.id !== ownId);
    if (others.some((session) => isSameName(session.name, name)))
      throw new Error(`A session named "${name}" already exists`);
  }

  async uniqueName(base: string): Promise<string> {
    const wanted = base.trim();
    if (!wanted) return "";
    const sessions = await this.list();
    const isTaken = (name: string) => sessions.some((session) => isSameName(session.name, name));
    if (!isTaken(wanted)) return wanted;
    // Tries 2, 3 and so on until a name is free. If "Alpha" and "alpha 2" exist, "Alpha" becomes
    // "Alpha 3". The loop ends because the number of sessions is finite.
    for (let number = 2; ; number++) if (!isTaken(`${wanted} ${number}`)) return `${wanted} ${number}`;
  }

  private set(id: string, fields: Partial<FocusSession>): Promise<FocusSession> {
    return this.mutate(id, (session) => {
      // `Object.assign` also copies fields that are undefined. That is how a caller removes an
      // optional field, since JSON leaves it out when the record is written.
      Object.assign(session, fields);
    });
  }

  setSaved = (id: string) => this.set(id, { saved: true });

  saveAsTemplate = (id: string) => this.set(id, { saved: true, isTemplate: true, reviewComments: [] });

  /** Null removes the id. */
  setSharedTemplateId = (id: string, templateId: string | null) =>
    this.set(id, { sharedTemplateId: templateId ?? undefined });

  setFormatOnSave = (id: string, formatOnSave: boolean) => this.set(id, { formatOnSave });

  /** Sets the current conversation. The user can still resume the earlier ones. */
  setClaudeSessionId = (id: string, claudeSessionId: string) =>
    this.mutate(id, (session) => {
      // Puts the conversation that is being replaced in front of the earlier ones, so the list
      // stays ordered from newest to oldest. A session without a conversation so far contributes
      // nothing.
      const led = [session.claudeSessionId, ...session.earlierConversations].filter(
        (one) => one !== undefined,
      );
      // The new conversation is taken out of the earlier ones, and the set drops duplicates but
      // keeps the order. If B is current and A is earlier, resuming A leaves B as the only earlier
      // one.
      const earlier = new Set(led.filter((one) => one !== claudeSessionId));
      // Cuts at the end of the list, so the oldest conversations are the ones that are forgotten.
      session.earlierConversations = [...earlier].slice(0, MAX_EARLIER_CONVERSATIONS);
      session.claudeSessionId = claudeSessionId;
    });

  setSpawnedAt = (id: string, lastSpawnedAt: string | null) => this.set(id, { lastSpawnedAt });

  setCardLink = (id: string, cardLink: FocusCardLink) => this.set(id, { cardLink });

  clearCardLink = (id: string) => this.set(id, { cardLink: undefined });

  addReviewComment = (id: string, comment: reviews.NewReviewComment) =>
    this.mutate(id, (session, now) => reviews.addReviewComment(session, comment, now));

  /** Adds comments until the session has the maximum number. `added` says how many were added. */
  async addReviewComments(id: string, comments: readonly reviews.NewReviewComment[], by: string) {
    // Set from inside the change, because `mutate` returns only the session.
    let added = 0;
    const session = await this.mutate(id, (session, now) => {
      added = reviews.addReviewComments(session, comments, by, now);
    });
    return { session, added };
  }

  updateReviewComment = (
    id: string,
    commentId: string,
    change: Parameters<typeof reviews.updateReviewComment>[2],
  ) => this.mutate(id, (session) => reviews.updateReviewComment(session, commentId, change));

  /**
   * An id that isn't in the list changes nothing and causes no error, so a repeated deletion does
   * no harm. The same goes for notes, clips and bookmarks.
   */
  deleteReviewComment = (id: string, commentId: string) =>
    this.mutate(id, (session) => void removeMember(session.reviewComments, commentId));

  markReviewSent = (id: string, commentIds: readonly string[]) =>
    this.mutate(id, (session, now) => reviews.markReviewSent(session, commentIds, now));

  clearSentReviews = (id: string) =>
    this.mutate(id, (session) => {
      session.reviewComments = session.reviewComments.filter(({ status }) => status !== "sent");
    });

  addInjection = (id: string, fields: prompts.SavedPromptFields) =>
    this.mutate(id, (session, now) => prompts.addInjection(session, fields, now));

  /** `began` has the values from when the user started editing. Other changes since then are kept. */
  updateInjection(
    id: string,
    injectionId: string,
    typed: Partial<prompts.SavedPromptFields>,
    began?: object,
  ) {
    return this.serialize(id, async () => {
      // Collects the images that the prompt no longer has. It stays empty for a prompt that an
      // agent already got, so none of its files are deleted.
      let dropped: string[] = [];
      const { injections: stored } = await this.existing(id);
      const change = await mergeEdits(findMember(stored, injectionId, "Injection"), typed, began);
      const session = await this.edit(id, ({ injections }) => {
        // Looks the prompt up again, because the one read above belongs to a frozen session and
        // only the session passed to the edit can be changed.
        const injection = findMember(injections, injectionId, "Injection");
        const { images } = change;
        // If the images were a and b and are now only a, this gives b. It has to run before the
        // new images are assigned below.
        if (!injection.isGiven) dropped = injection.images.filter((name) => !images.includes(name));
        injection.name = change.name;
        injection.description = change.description;
        injection.body = change.body;
        injection.images = images;
      });
      // Runs after the record is stored, so that a failed write can't leave a prompt without its
      // images. It gets all remaining prompts, because another one may use the same image.
      await prompts.pruneAssets(id, dropped, session.injections);
      return session;
    });
  }

  /**
   * Records that an agent got the prompt. From then on, the prompt's images are only deleted together with the session,
   * because the agent may still open them.
   */
  markInjectionGiven = (id: string, injectionId: string) =>
    this.mutate(id, ({ injections }) => {
      findMember(injections, injectionId, "Injection").isGiven = true;
    });

  deleteInjection(id: string, injectionId: string) {
    return this.serialize(id, async () => {
      let removed: FocusInjection | undefined;
      const session = await this.edit(id, ({ injections }) => {
        removed = removeMember(injections, injectionId);
      });
      // Nothing was removed if the id is unknown, and then no file is touched either.
      if (removed && !removed.isGiven) await prompts.pruneAssets(id, removed.images, session.injections);
      return session;
    });
  }

  addNote = (id: string, note: notes.NewNote) =>
    this.mutate(id, (session, now) => notes.addNote(session, note, now));

  /** `began` has the values from when the user started editing. Other changes since then are kept. */
  updateNote(
    id: string,
    noteId: string,
    typed: Partial<Pick<FocusNote, "title" | "text">>,
    began?: object,
  ): Promise<FocusSession> {
    return this.serialize(id, async () => {
      const { notes: stored } = await this.existing(id);
      // Merging may have to wait and an edit can't, so the merge comes first and the edit only
      // applies its result.
      const change = await mergeEdits(findMember(stored, noteId, "Note"), typed, began);
      return this.edit(id, (session) => notes.updateNote(session, noteId, change));
    });
  }

  deleteNote = (id: string, noteId: string) =>
    this.mutate(id, (session) => void removeMember(session.notes, noteId));

  addChecklistItem = (id: string, noteId: string, text: string) =>
    this.mutate(id, (session, now) => notes.addChecklistItem(session, noteId, text, now));

  updateChecklistItem(
    id: string,
    noteId: string,
    itemId: string,
    typed: Partial<Pick<FocusChecklistItem, "text" | "done">>,
    began?: object,
  ): Promise<FocusSession> {
    return this.serialize(id, async () => {
      const { items } = notes.findChecklist(await this.existing(id), noteId);
      const change = await mergeEdits(findMember(items, itemId, "Checklist item"), typed, began);
      return this.edit(id, (session) => notes.updateChecklistItem(session, noteId, itemId, change));
    });
  }

  deleteChecklistItem = (id: string, noteId: string, itemId: string) =>
    this.mutate(id, (session) => notes.deleteChecklistItem(session, noteId, itemId));

  addClip = (id: string, clip: clips.NewClip) =>
    this.mutate(id, (session, now) => clips.addClip(session, clip, now));

  updateClip = (id: string, clipId: string, change: Partial<Pick<FocusClip, "label" | "text" | "pinned">>) =>
    this.mutate(id, (session) => clips.updateClip(session, clipId, change));

  deleteClip = (id: string, clipId: string) =>
    this.mutate(id, (session) => void removeMember(session.clips, clipId));

  toggleBookmark = (id: string, bookmark: Pick<FocusBookmark, "path" | "line" | "text">) =>
    this.mutate(id, (session, now) => clips.toggleBookmark(session, bookmark, now));

  updateBookmark = (id: string, bookmarkId: string, { note }: Pick<FocusBookmark, "note">) =>
    this.mutate(id, (session) => {
      findMember(session.bookmarks, bookmarkId, "Bookmark").note = note;
    });

  deleteBookmark = (id: string, bookmarkId: string) =>
    this.mutate(id, (session) => void removeMember(session.bookmarks, bookmarkId));

  /**
   * These functions take the session and the time in the order that `Change` expects, so they are
   * passed on directly.
   */
  openTimeEntry = (id: string) => this.mutate(id, times.openTimeEntry);
  refreshTimeEntry = (id: string) => this.mutate(id, times.refreshTimeEntry);
  releaseActiveEntry = (id: string) => this.mutate(id, times.releaseActiveEntry);
  /**
   * Differs from `pauseTimer` only in the last argument, which decides whether the timer counts as
   * paused afterwards and so whether `resumeTimer` starts it again.
   */
  closeTimeEntry = (id: string) =>
    this.mutate(id, (session, now) => times.stopTimeEntry(session, now, false));
  pauseTimer = (id: string) => this.mutate(id, (session, now) => times.stopTimeEntry(session, now, true));

  async resumeTimer(id: string): Promise<FocusSession> {
    const session = await this.existing(id);
    // Without a pause, this returns the current session and writes nothing.
    return session.timerPaused ? this.openTimeEntry(id) : session;
  }

  updateTimeEntry = (id: string, entryId: string, overrideMs: number) =>
    this.mutate(id, (session) => times.setEntryDuration(session, entryId, overrideMs));

  deleteTimeEntry = (id: string, entryId: string) =>
    this.mutate(id, (session) => times.deleteTimeEntry(session, entryId));

  addManualEntry = (id: string, entry: times.ManualEntry) =>
    this.mutate(id, (session) => times.addManualEntry(session, entry));

  hours = (id: string, lines: UnloggedTime) => sheetHours(this, id, lines);

  markEntriesLogged = (id: string, entryIds: readonly string[]) =>
    this.mutate(id, (session, now) => times.markEntriesLogged(session, entryIds, now));

  addChild = (id: string, model: string) =>
    this.mutate(id, ({ children }, now) => {
      // The limit is checked inside the change, so that two requests at the same time can't both
      // take the last place.
      if (children.length >= MAX_CHILDREN) throw new Error(`Max ${MAX_CHILDREN} children per session`);
      children.push({ id: randomUUID(), model, createdAt: now });
    });

  setChildClaudeSession = (id: string, childId: string, value: string) =>
    this.mutate(id, ({ children }) => {
      findMember(children, childId, "Child").claudeSessionId = value;
    });

  /** Null or an empty name removes the field. */
  updateChild = (
    id: string,
    childId: string,
    change: { name?: string | null; color?: FocusChild["color"] | null },
  ) =>
    this.mutate(id, ({ children }) => {
      const child = findMember(children, childId, "Child");
      // Undefined means that the caller doesn't mention the field, so it stays. A name of only
      // spaces is empty after trimming and is removed like null.
      if (change.name !== undefined) child.name = change.name?.trim() || undefined;
      if (change.color !== undefined) child.color = change.color ?? undefined;
    });

  removeChild(id: string, childId: string): Promise<FocusSession> {
    return this.serialize(id, async () => {
      const { children } = await this.existing(id);
      // The id becomes part of a file path, so the file is only deleted if the session really has
      // this chat.
      if (children.some((child) => child.id === childId))
        await rm(childHistoryPath(id, childId), { force: true });
      return this.edit(id, (session) => void removeMember(session.children, childId));
    });
  }

  async readChildHistory(id: string, childId: string): Promise<FocusChildExchange[]> {
    // An unknown session or chat has an empty history rather than an error.
    return (await this.hasChild(id, childId)) ? readExchanges(id, childId) : [];
  }

  /** Does nothing if the chat was removed before the answer arrived. */
  appendChildExchange(id: string, childId: string, exchange: FocusChildExchange): Promise<void> {
    return this.serialize(id, async () => {
      // The check and the writing are one job, so the chat can't be removed between them.
      if (await this.hasChild(id, childId)) await appendExchange(id, childId, exchange);
    });
  }

  private async hasChild(id: string, childId: string): Promise<boolean> {
    const session = await this.get(id);
    return session?.children.some((child) => child.id === childId) ?? false;
  }

  readLocalChat = (id: string): Promise<LocalChatMessage[]> => readMessages(id);

  appendLocalChat(id: string, messages: readonly LocalChatMessage[]): Promise<void> {
    return this.serialize(id, async () => {
      // Messages for a session that no longer exists are dropped, so that they don't create its
      // folder again.
      if (await this.get(id)) await appendMessages(id, messages);
    });
  }

  delete(id: string): Promise<void> {
    return this.serialize(id, () => this.remove(id));
  }

  /**
   * Doesn't queue itself, so that `purgeBlank` can call it from within a job. Call it only from
   * there or from another job of the same session.
   */
  private async remove(id: string): Promise<void> {
    await rm(getFocusSessionDir(id), { recursive: true, force: true });
    // This file lies outside the session's folder, so the first step doesn't cover it.
    await rm(getFocusMcpConfigPath(id), { force: true });
    // Without this, the store would still remember a session whose files are gone.
    this.files.forget(id);
  }

  /**
   * Deletes unsaved sessions without any content, except those in `keep`, and returns their ids. With `since`, also
   * keeps those that were created or changed at that time or later.
   */
  async purgeBlank(keep: ReadonlySet<string>, since?: string): Promise<string[]> {
    // Used twice: first to pick candidates from the list, then on the fresh record inside the job.
    // Times are compared as ISO strings.
    const isLeft = ({ id, saved, updatedAt }: FocusSession) =>
      !saved && !keep.has(id) && (since === undefined || updatedAt < since);
    const purged: string[] = [];
    for (const { id } of (await this.list()).filter(isLeft)) {
      await this.serialize(id, async () => {
        // Check again, because another window may have added something in the meantime.
        const session = await this.get(id);
        // The content is checked last, and only for sessions that passed the other tests.
        if (!session || !isLeft(session) || !(await isBlankSession(session))) return;
        await this.remove(id);
        purged.push(id);
      });
    }
    return purged;
  }
}

/**
 * Decides whether two names clash: " ALPHA " and "alpha" are the same, but spaces inside a name
 * count.
 */
function isSameName(one: string, other: string): boolean {
  return one.trim().toLowerCase() === other.trim().toLowerCase();
}
