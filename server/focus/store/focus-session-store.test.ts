/*
 * Tests the session store through its public methods and compares the results with the files that
 * it leaves on disk. Each test starts with a new sandbox and a new store, so no session is carried
 * over from one test to the next. The small helpers below build sessions, list members and fixed
 * times. Some tests write or read files directly, to act as another process or a user would, or to
 * prove that a refused change wrote nothing.
 */
import { existsSync, mkdirSync, readdirSync, readFileSync, writeFileSync } from "node:fs";
import { join } from "node:path";
import { beforeEach, describe, expect, it, vi } from "vitest";
import { type FocusSession, MAX_CLIPS } from "../../../common/records/focus-session.js";
import { openSandbox } from "../../../test/bench/index.js";
import {
  getFocusAssetsDir,
  getFocusDir,
  getFocusMcpConfigPath,
  getFocusSessionDir,
  getFocusSessionPath,
} from "../../store/paths.js";
import { aSession } from "../session.fixture.js";
import { childHistoryPath } from "./chat-files.js";
import { FocusSessionStore } from "./focus-session-store.js";

let store: FocusSessionStore;
beforeEach(() => {
  openSandbox({ apply: true });
  store = new FocusSessionStore();
});

/**
 * Returns only the id, so that a test has to ask the store for the current state. The name is
 * passed separately because `createFrom` replaces the one in the fields with a unique one.
 */
const create = async (fields: Partial<FocusSession> = {}) =>
  (await store.createFrom(fields.name ?? "", fields)).id;
/**
 * Returns the raw text rather than the parsed record, so that two states can be compared character
 * by character.
 */
const onDisk = (id: string) => readFileSync(getFocusSessionPath(id), "utf8");
const names = async () => (await store.list()).map(({ name }) => name);
const many = <T>(count: number, make: (at: number) => T) =>
  Array.from({ length: count }, (_, at) => make(at));
/**
 * Gives times in the format of `toISOString`, which sort correctly as strings. For example,
 * `at(7)` is "2026-03-10T09:07:00.000Z". The minute has to stay below 60.
 */
const at = (minute: number) => `2026-03-10T09:${String(minute).padStart(2, "0")}:00.000Z`;
const member = (id: string | number) => ({ id: String(id), createdAt: at(0) });

describe("the sessions on disk", () => {
  it("lose no change if several processes change them at once", async () => {
    const id = await create();
    const otherProcess = new FocusSessionStore();
    // Odd numbers use one store and even ones the other. Each store has its own queue, so ordering
    // the jobs within a queue isn't enough to pass this test.
    const stores = many(12, (n) => (n % 2 ? store : otherProcess));
    const changed = await Promise.all(stores.map((one, n) => one.addNote(id, { title: `${n}` })));
    const last = await store.get(id);
    expect(last?.notes.map(({ title }) => Number(title)).sort((a, b) => a - b)).toEqual(many(12, (n) => n));
    // Several of the changes can fall into the same millisecond, but each still needs its own
    // `updatedAt`. Otherwise the set would have fewer than 12 values.
    expect(new Set(changed.map(({ updatedAt }) => updatedAt)).size).toBe(12);
    expect(JSON.parse(onDisk(id))).toEqual(last);
  });

  it("are returned frozen, and are only read again if they have changed", async () => {
    const id = await create({
      name: "A",
      notes: [{ ...member("n"), title: "", kind: "text", text: "", items: [] }],
    });
    const [session] = await store.list();
    // `toBe` compares identity: an unchanged file has to give the very same object again, not an
    // equal one.
    expect((await store.list())[0]).toBe(session);
    // The list is two levels down, inside a note, so this fails if only the session object itself
    // is frozen.
    expect(() => session?.notes[0]?.items.push({ ...member("i"), text: "x", done: false })).toThrow(
      TypeError,
    );
    // Writes past the store, which then has to notice the change both when it lists and when it
    // edits. If `addNote` started from the remembered session, it would undo the edit made by
    // hand.
    writeFileSync(getFocusSessionPath(id), JSON.stringify({ ...session, name: "Edited by hand" }));
    expect(await names()).toEqual(["Edited by hand"]);
    expect(await store.addNote(id, { title: "b" })).toMatchObject({ name: "Edited by hand" });
  });

  it("are listed with the latest change first, without other or damaged files", async () => {
    expect(await store.list()).toEqual([]);
    const first = await create({ name: "first" });
    await create({ name: "second" });
    // Adds a loose file, a folder without a record, and below a record that isn't valid JSON. None
    // of them is listed, but only the last one is reported as damaged.
    writeFileSync(join(getFocusDir(), ".DS_Store"), "");
    mkdirSync(getFocusSessionDir("empty"));
    const damaged = await create();
    writeFileSync(getFocusSessionPath(damaged), "{");
    expect(await names()).toEqual(["second", "first"]);
    expect(await store.damaged()).toEqual([getFocusSessionPath(damaged)]);
    // Saving counts as a change, so it moves the older session to the top.
    await store.setSaved(first);
    expect(await names()).toEqual(["first", "second"]);
    // The broken record has to survive as it is, because the user may still want to repair it.
    await expect(store.setSaved(damaged)).rejects.toThrow("refusing to overwrite");
    expect(onDisk(damaged)).toBe("{");
    await expect(store.get("../x")).rejects.toThrow("Invalid session id");
  });

  it("leave no files behind when deleted, and late changes don't recreate them", async () => {
    const id = await create();
    // The MCP config isn't in the session's folder, so its own folder has to exist first, and
    // deleting the session has to remove the file separately.
    mkdirSync(join(getFocusMcpConfigPath(id), ".."), { recursive: true });
    writeFileSync(getFocusMcpConfigPath(id), "{}");
    // Not awaited on purpose: the note is requested while the deletion is still under way, has to
    // wait behind it, and then finds no session.
    const gone = store.delete(id);
    await expect(store.addNote(id, { title: "late" })).rejects.toThrow(`Focus session not found: ${id}`);
    await gone;
    // Unlike `addNote`, a late chat message is dropped without an error. It must not bring the
    // folder back.
    await store.appendLocalChat(id, [{ role: "user", content: "late" }]);
    expect([existsSync(getFocusSessionDir(id)), existsSync(getFocusMcpConfigPath(id))]).toEqual([
      false,
      false,
    ]);
    // Deleting a session that is already gone has to succeed.
    await store.delete(id);
  });

  it("are only purged if they have no content worth keeping", async () => {
    // Each of these differs from a blank session in a single field, and that alone has to be
    // enough to keep it.
    const worthy = [{ saved: true }, { name: "Research" }, { skills: ["review"] }, { lastSpawnedAt: at(1) }];
    const kept = await Promise.all(worthy.map((fields) => create(fields)));
    // The three records are equally blank. One is protected by the set of running sessions, one
    // has a file on disk, and only the remaining one may go.
    const [running, left, withFile] = [await create(), await create(), await create()];
    mkdirSync(join(getFocusAssetsDir(withFile), "files"), { recursive: true });
    // The file is empty, because its existence counts and not its size.
    writeFileSync(join(getFocusAssetsDir(withFile), "files", "brief.txt"), "");
    expect(await store.purgeBlank(new Set([running]))).toEqual([left]);
    expect((await store.list()).map(({ id }) => id).sort()).toEqual([...kept, running, withFile].sort());
  });
});

describe("the name of a session", () => {
  it("is unique, or gets a number", async () => {
    await create({ name: "alpha" });
    await create({ name: "Alpha 2" });
    // Case and outer spaces don't matter in the comparison, so "Alpha" and "Alpha 2" are both
    // taken and 3 is the first free number. The result keeps the case that was asked for.
    expect(await store.uniqueName(" Alpha ")).toBe("Alpha 3");
    expect(await store.uniqueName("  ")).toBe("");
    const id = await create({ name: "Beta" });
    await expect(store.updateSetup(id, { name: " ALPHA " })).rejects.toThrow(
      'A session named "ALPHA" already exists',
    );
    // A session doesn't clash with its own name, so its case can be changed. The spaces show that
    // the name is trimmed for the check but stored as typed.
    expect(await store.updateSetup(id, { name: " beta " })).toMatchObject({ name: " beta " });
  });

  it("is copied along with the material, but not with the history", async () => {
    const id = await create({
      ...{ name: "Alpha", color: "red", saved: true, claudeSessionId: "talk", sharedTemplateId: "t" },
      cardLink: { projectSlug: "site", cardId: "c" },
      children: [{ ...member("child"), model: "haiku" }],
      timeEntries: [{ id: "e", start: at(0), end: null, overrideMs: null, source: "run", loggedAt: null }],
      activeTimeEntryId: "e",
      injections: [{ ...member("p"), name: "p", description: "", body: "", images: ["a.png"] }],
    });
    // Creates the folder for attached files, which must be missing from the copy's folder at the
    // end.
    mkdirSync(join(getFocusAssetsDir(id), "files"), { recursive: true });
    writeFileSync(join(getFocusAssetsDir(id), "a.png"), "picture");
    const copy = await store.duplicate(id);
    // The first copy already has the name "Alpha (copy)", so the second one gets a number after
    // the suffix.
    expect((await store.duplicate(id)).name).toBe("Alpha (copy) 2");
    expect(copy).toMatchObject({
      ...{ name: "Alpha (copy)", color: "red", saved: false, activeTimeEntryId: null },
      ...{ children: [], timeEntries: [], injections: [{ name: "p", images: ["a.png"] }] },
    });
    expect(copy.injections[0]?.id).not.toBe("p");
    // Looks at the stored record, where these fields have to be absent and not merely null.
    for (const field of ["claudeSessionId", "cardLink", "sharedTemplateId"])
      expect(JSON.parse(onDisk(copy.id))).not.toHaveProperty(field);
    expect(readdirSync(getFocusAssetsDir(copy.id))).toEqual(["a.png"]);
  });
});

it("removes a field that is null, and ignores one that is undefined", async () => {
  const id = await create({ color: "red", effort: "max", model: "opus" });
  // `color` is null and goes away, `model` is undefined and stays, and `effort` isn't mentioned
  // and stays as well.
  const session = await store.updateSetup(id, { color: null, model: undefined, mcpServers: [] });
  expect(session).toMatchObject({ effort: "max", model: "opus" });
  expect(session).not.toHaveProperty("color");
  expect(await store.get(id)).toEqual(session);
});

describe("the user's material in a session", () => {
  const note = { title: "t", kind: "text" as const, text: "", items: [] };
  const comment = { path: "a", startLine: 1, endLine: 1, anchor: "", body: "b" };
  // Fills each of these lists to its limit, so that one more element has to be refused. The ids
  // are numbers as text, so "x" matches nothing. The notes have the kind "text", so note "1"
  // exists but isn't a checklist.
  const full: Partial<FocusSession> = {
    injections: many(50, (n) => ({ ...member(n), name: "p", description: "", body: "", images: [] })),
    notes: many(50, (n) => ({ ...member(n), ...note })),
    bookmarks: many(100, (n) => ({ ...member(n), path: "a", line: n + 1, text: "", note: "" })),
    reviewComments: many(100, (n) => ({ ...member(n), ...comment, status: "pending" as const })),
    children: many(2, (n) => ({ ...member(n), model: "haiku" })),
  };

  it.each<[string, (id: string) => Promise<unknown>]>([
    ["Saved Prompts is full (50 max)", (id) => store.addInjection(id, { name: "p" })],
    ["Notes are full (50 max)", (id) => store.addNote(id, { title: "n" })],
    ["Bookmarks are full (100 max)", (id) => store.toggleBookmark(id, { path: "b", line: 1, text: "" })],
    ["The review is full (100 comments max)", (id) => store.addReviewComment(id, comment)],
    ["Max 2 children per session", (id) => store.addChild(id, "haiku")],
    ["This note is not a checklist", (id) => store.addChecklistItem(id, "1", "x")],
    ["Note not found: x", (id) => store.updateNote(id, "x", { text: "" })],
    ["Review comment not found: x", (id) => store.updateReviewComment(id, "x", {})],
    ["Clip not found: x", (id) => store.updateClip(id, "x", { pinned: true })],
    ["Child not found: x", (id) => store.updateChild(id, "x", {})],
  ])("refuses a change with: %s", async (message, change) => {
    const id = await create(full);
    // Comparing the whole text also shows that a refused change doesn't touch `updatedAt`.
    const before = onDisk(id);
    await expect(change(id)).rejects.toThrow(message);
    expect(onDisk(id)).toBe(before);
  });

  it("adds only as many review comments as fit", async () => {
    // Leaves 98 of 100 comments, so two of the three new ones fit and the third is left out
    // without an error.
    const id = await create({ reviewComments: full.reviewComments?.slice(2) });
    const { session, added } = await store.addReviewComments(id, [comment, comment, comment], "Haiku review");
    expect([added, session.reviewComments.length, session.reviewComments.at(-1)?.by]).toEqual([
      ...[2, 100, "Haiku review"],
    ]);
    const ids = [session.reviewComments[0]?.id ?? ""];
    expect((await store.markReviewSent(id, ids)).reviewComments[0]).toMatchObject({ status: "sent" });
    expect((await store.clearSentReviews(id)).reviewComments).toHaveLength(99);
    // Takes the id from the session as it was before the sent comment was cleared. There, index 99
    // is the last of the 100 comments, one of the two just added.
    const last = session.reviewComments[99]?.id ?? "";
    await store.updateReviewComment(id, last, { suggestion: "new" });
    // Changes only the body. The suggestion from the previous call has to remain.
    const { reviewComments } = await store.updateReviewComment(id, last, { body: "c" });
    expect(reviewComments.at(-1)).toMatchObject({ body: "c", suggestion: "new" });
  });

  it("replaces the oldest clip that isn't pinned, and never stores a text twice", async () => {
    const clip = (n: number, pinned: boolean) => ({
      id: `${n}`,
      label: "",
      text: `${n}`,
      pinned,
      createdAt: at(n),
    });
    // Puts the clips in reverse order, from 49 down to 0, and pins the last two, which are 1 and
    // 0. The oldest clip that can go is therefore 2, and it is neither first nor last in the list.
    const id = await create({ clips: many(MAX_CLIPS, (n) => clip(MAX_CLIPS - 1 - n, n >= MAX_CLIPS - 2)) });
    // The text "7" is already there, so the list stays at its limit and nothing is removed for it.
    const { updatedAt, clips } = await store.addClip(id, { label: "", text: "7" });
    expect(clips).toHaveLength(MAX_CLIPS);
    const changed = await store.addClip(id, { label: "", text: "new" });
    const texts = changed.clips.map(({ text }) => text);
    expect([texts.length, texts.at(-1), texts.includes("2"), texts.includes("0")]).toEqual([
      50,
      "new",
      false,
      true,
    ]);
    // `updatedAt` has to grow even if both changes happen within the same millisecond.
    expect(changed.updatedAt > updatedAt).toBe(true);
    const named = await store.addClip(id, { label: "Copied before", text: "3", pinned: true });
    expect(named.clips.find(({ text }) => text === "3")).toMatchObject({
      label: "Copied before",
      pinned: true,
    });
    // Copying the text again without a label or a pin must take neither away from the clip.
    await store.addClip(id, { label: "", text: "3" });
    await store.addClip(id, { label: "Mine", text: "by hand", pinned: true });
    // Adds as many clips as the list can hold, which pushes out every clip that isn't pinned. The
    // pinned clips 0 and 1 also stay, but they have no label, so the filter below drops them.
    for (let n = 0; n < MAX_CLIPS; n++) await store.addClip(id, { label: "", text: `copied ${n}` });
    const kept = (await store.get(id))?.clips.map(({ label }) => label).filter(Boolean);
    expect(kept).toEqual(["Copied before", "Mine"]);

    const pinned = await create({ clips: many(MAX_CLIPS, (n) => clip(n, true)) });
    await expect(store.addClip(pinned, { label: "", text: "new" })).rejects.toThrow(
      "All 50 clips are pinned. Unpin one first.",
    );
  });

  it("adds and removes a bookmark", async () => {
    const id = await create();
    // The text has two leading spaces and 300 letters. Trimming has to come before cutting: the
    // other way round, only 198 letters would be left instead of 200.
    const mark = { path: "a.ts", line: 3, text: `  ${"x".repeat(300)}` };
    expect((await store.toggleBookmark(id, mark)).bookmarks).toMatchObject([
      { text: "x".repeat(200), note: "" },
    ]);
    // The same path and line a second time removes the bookmark.
    expect((await store.toggleBookmark(id, mark)).bookmarks).toEqual([]);
  });

  it("deletes images that no saved prompt uses any more, and nothing else", async () => {
    const id = await create();
    const folder = getFocusAssetsDir(id);
    mkdirSync(folder);
    for (const name of ["a.png", "b.png", "É.png"]) writeFileSync(join(folder, name), "");
    // The last three names aren't images in the folder: they point to the session's record, to the
    // parent folder and to no file. Dropping them from the prompt must not delete anything.
    const images = ["a.png", "b.png", "É.png", "../session.json", "..", ""];
    const [first] = (await store.addInjection(id, { name: "1", images })).injections;
    // Names two of the files in another spelling: different case, and an accent as a separate
    // combining character. These have to count as uses of the same files.
    const second = { name: "2", images: ["B.PNG", "e\u0301.png"] };
    const [, other] = (await store.addInjection(id, second)).injections;
    // The first prompt now drops all but "a.png". The second one still uses the other two images,
    // so no file goes.
    await store.updateInjection(id, first?.id ?? "", { images: ["a.png"] });
    expect(readdirSync(folder).sort()).toEqual(["a.png", "b.png", "É.png"]);
    await store.deleteInjection(id, other?.id ?? "");
    await store.deleteInjection(id, first?.id ?? "");
    // Only "a.png" is gone, with the last prompt that used it. The second prompt's spellings
    // aren't the exact names of the other two files, so those stay.
    expect(readdirSync(folder).sort()).toEqual(["b.png", "É.png"]);
    expect(existsSync(getFocusSessionPath(id))).toBe(true);
    // The agent may open the images at any time, even after the prompt was deleted.
    const [given] = (await store.addInjection(id, { name: "3", images: ["b.png"] })).injections;
    await store.markInjectionGiven(id, given?.id ?? "");
    await store.deleteInjection(id, given?.id ?? "");
    expect(readdirSync(folder)).toContain("b.png");
  });

  it("deletes a side chat with its whole history", async () => {
    const id = await create();
    const childId = (await store.addChild(id, "haiku")).children[0]?.id ?? "";
    const exchange = { q: "?", a: "!", at: at(0), error: false };
    await store.appendChildExchange(id, childId, exchange);
    // An unknown id must not affect the history of the existing chat.
    await store.removeChild(id, "other");
    expect(await store.readChildHistory(id, childId)).toEqual([exchange]);
    expect(
      (await store.updateChild(id, childId, { name: " Side ", color: "red" })).children[0],
    ).toMatchObject({
      ...{ name: "Side", color: "red" },
    });
    expect((await store.updateChild(id, childId, { name: " " })).children[0]?.name).toBeUndefined();
    await store.removeChild(id, childId);
    // This stands for an answer that arrives after its chat was removed. It is dropped, and the
    // history file must not appear again.
    await store.appendChildExchange(id, childId, exchange);
    expect(existsSync(childHistoryPath(id, childId))).toBe(false);
  });
});

describe("the time of a session", () => {
  const entry = (id: string, more: object = {}) => ({
    ...{ id, start: at(0), end: at(10), overrideMs: null, source: "run" as const, loggedAt: null },
    ...more,
  });
  // Has one entry for each state that the rules tell apart: ended, ended and logged, and still
  // running.
  const entries = [entry("done"), entry("logged", { loggedAt: at(20) }), entry("runs", { end: null })];

  it("is started, refreshed, paused and ended", async () => {
    // Fakes only the clock. Real timers keep running, so that file access and waiting work as
    // usual.
    vi.useFakeTimers({ toFake: ["Date"], now: new Date(at(30)) });
    const id = await create({ timeEntries: entries, activeTimeEntryId: "runs" });
    // After a crash, an entry without any refresh doesn't count.
    const opened = await store.openTimeEntry(id);
    expect(opened.timeEntries).toMatchObject([{ id: "done" }, { id: "logged" }, { end: null }]);
    // Reduces a session to what the timer steps change: the end of the newest entry, whether an
    // entry is active, and whether the timer is paused.
    const last = async (change: Promise<FocusSession>) => {
      const { timeEntries, activeTimeEntryId, timerPaused } = await change;
      return { end: timeEntries.at(-1)?.end, runs: activeTimeEntryId !== null, timerPaused };
    };
    vi.setSystemTime(at(31));
    expect(await last(store.refreshTimeEntry(id))).toEqual({ end: at(31), runs: true, timerPaused: false });
    vi.setSystemTime(at(32));
    // Releasing at minute 32 leaves the end at 31, the last refresh, so the minute without a sign
    // of activity doesn't count. Pausing and closing below count up to the moment of the press.
    expect(await last(store.releaseActiveEntry(id))).toEqual({
      end: at(31),
      runs: false,
      timerPaused: false,
    });
    const before = onDisk(id);
    // The timer was released, not paused, so resuming must not start it or even write the record.
    await store.resumeTimer(id);
    expect(onDisk(id)).toBe(before);
    await store.openTimeEntry(id);
    vi.setSystemTime(at(33));
    expect(await last(store.pauseTimer(id))).toEqual({ end: at(33), runs: false, timerPaused: true });
    expect(await last(store.resumeTimer(id))).toEqual({ end: null, runs: true, timerPaused: false });
    vi.setSystemTime(at(34));
    expect(await last(store.closeTimeEntry(id))).toEqual({ end: at(34), runs: false, timerPaused: false });
    vi.useRealTimers();
  });

  it.each(["pauseTimer", "closeTimeEntry"] as const)(
    "has no entry for a mere %s after a break",
    async (press) => {
      vi.useFakeTimers({ toFake: ["Date"], now: new Date(at(0)) });
      const id = await create();
      await store.openTimeEntry(id);
      vi.setSystemTime(at(10));
      await store.refreshTimeEntry(id);
      // There are 49 minutes between this refresh and the previous one, which makes them a break.
      // The time before it has to end at minute 10.
      vi.setSystemTime(at(59));
      // The page reports each click first, and that refreshes the time.
      await store.refreshTimeEntry(id);
      vi.advanceTimersByTime(3_000);
      const { timeEntries, activeTimeEntryId } = await store[press](id);
      // The three seconds between the click and the press must not remain as an entry of their
      // own, so the list has exactly one entry, from minute 0 to 10.
      expect([timeEntries, activeTimeEntryId]).toMatchObject([[{ start: at(0), end: at(10) }], null]);
      vi.useRealTimers();
    },
  );

  it("can only be changed in entries that have ended and aren't logged yet", async () => {
    const id = await create({ timeEntries: entries, activeTimeEntryId: "runs" });
    const runs = "This entry is still running — end the session first";
    for (const [entryId, message] of [
      ["none", "Time entry not found: none"],
      ["runs", runs],
      ["logged", "This entry was already logged to Teamwork"],
    ] as const) {
      await expect(store.updateTimeEntry(id, entryId, 60_000)).rejects.toThrow(message);
      await expect(store.deleteTimeEntry(id, entryId)).rejects.toThrow(message);
    }
    // One entry of the two isn't allowed, so the whole call fails. The next line checks that the
    // other one wasn't marked either.
    await expect(store.markEntriesLogged(id, ["done", "runs"])).rejects.toThrow(runs);
    expect((await store.get(id))?.timeEntries[0]?.loggedAt).toBeNull();
    await store.updateTimeEntry(id, "done", 90_000);
    // An entry that is already logged causes no error here and keeps its first time, `at(20)`.
    const { timeEntries } = await store.markEntriesLogged(id, ["done", "logged"]);
    expect(timeEntries).toMatchObject([
      { overrideMs: 90_000, loggedAt: expect.any(String) },
      { loggedAt: at(20) },
      {},
    ]);
  });

  it("can be added by hand, starting at noon of a valid day", async () => {
    const id = await create();
    const durationMs = 5_400_000;
    const [added] = (await store.addManualEntry(id, { date: "2025-03-10", durationMs })).timeEntries;
    // Noon is meant in local time, so the expected dates are built from local parts, where month 2
    // is March. The duration of 5,400,000 ms is 90 minutes, which gives 13:30.
    expect([new Date(added?.start ?? ""), new Date(added?.end ?? "")]).toEqual([
      new Date(2025, 2, 10, 12),
      new Date(2025, 2, 10, 13, 30),
    ]);
    // `Date` alone would accept such parts: it turns 30 February 2025 into 2 March, month 13 into
    // the next January, and a year given as the number 25 into 1925.
    for (const date of ["2025-02-30", "2025-13-01", "0025-01-01"])
      await expect(store.addManualEntry(id, { date, durationMs })).rejects.toThrow(`Invalid date: ${date}`);
  });
});

it("lists 200 sessions without reading them again, and doesn't parse 50 full clips for each change", async () => {
  // The line has 16 characters, so this makes 262,144. Below, four are cut off to make room for
  // the clip's number, which keeps the texts different.
  const text = "a line of a log\n".repeat(16_384);
  const clips = many(MAX_CLIPS, (n) => ({
    ...member(n),
    label: "",
    text: `${text.slice(4)}${n}`,
    pinned: true,
  }));
  const id = await create({ clips });
  // Writes the other 199 records directly, which makes 200 with the one above.
  for (let n = 1; n < 200; n++) {
    const session = aSession({ id: `s-${n}` });
    mkdirSync(getFocusSessionDir(session.id));
    writeFileSync(getFocusSessionPath(session.id), JSON.stringify(session));
  }
  // The first listing may parse, since it reads the new files. The spy is set up after it, so any
  // later parsing counts as a failure.
  await store.list();
  const parse = vi.spyOn(JSON, "parse");
  expect(await store.list()).toHaveLength(200);
  expect((await store.openTimeEntry(id)).clips).toHaveLength(MAX_CLIPS);
  // The changed session has to come first and show its new state, although its record was just
  // rewritten and nothing may be parsed.
  expect((await store.list())[0]?.activeTimeEntryId).not.toBeNull();
  expect(parse).not.toHaveBeenCalled();
  parse.mockRestore();
});
