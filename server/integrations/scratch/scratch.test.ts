/*
 * Tests notes and clips through the app's caller and looks at the JSON files behind them. A new
 * sandbox with one project, "Shop", is set up before each test. Besides adding and deleting, the
 * tests cover simultaneous changes, merged edits, limits and files that can't be read. Some write
 * or delete files directly to create states that the procedures would not produce.
 */
import { readFileSync, rmSync, writeFileSync } from "node:fs";
import { join } from "node:path";
import { beforeEach, describe, expect, it } from "vitest";
import { defaultConfig } from "../../../common/records/default-config.js";
import { openSandbox } from "../../../test/bench/index.js";
import { createAppCaller } from "../../api/app-router.js";
import { createServerContext } from "../../boot/create-server-context.js";
import { getProjectDir } from "../../store/paths.js";

const slug = "shop";

let scratch: ReturnType<typeof createAppCaller>["scratch"];
let id: string;
beforeEach(async () => {
  openSandbox({ apply: true });
  const ctx = createServerContext(defaultConfig());
  // The returned ID and the slug "shop" both address this project, and the tests use either.
  ({ id } = await ctx.registry.add("", "Shop"));
  scratch = createAppCaller(ctx).scratch;
});

const fileOf = (name: string) => join(getProjectDir(slug), name);
const readFile = (name: string) => JSON.parse(readFileSync(fileOf(name), "utf8"));
/**
 * Accepts any UTC time in ISO form, since the real clock is running.
 */
const time = expect.stringMatching(/^\d{4}-.*Z$/);

describe("notes", () => {
  it("are kept in the project's folder, the oldest first, exactly as typed", async () => {
    expect(await scratch.notes.list({ slug })).toEqual([]);
    // The space and the line break at the ends must survive: only the check for blanks trims, not
    // what is stored.
    const first = await scratch.notes.add({ slug: id, text: " one\n" });
    const second = await scratch.notes.add({ slug, text: "two" });
    expect(first).toEqual({ id: expect.any(String), text: " one\n", createdAt: time, editedAt: null });
    const edited = await scratch.notes.update({ slug, id: first.id, text: "1" });
    expect(edited).toEqual({ ...first, text: "1", editedAt: time });
    // The edited note stays in first place, as its position comes from when it was added.
    expect(await scratch.notes.list({ slug })).toEqual([edited, second]);
    expect(readFile("notes.json")).toEqual({ notes: [edited, second] });
    await scratch.notes.delete({ slug, id: first.id });
    // Deleting a note that doesn't exist succeeds and changes nothing.
    await scratch.notes.delete({ slug, id: "gone" });
    expect(await scratch.notes.list({ slug: id })).toEqual([second]);
  });

  it("keep what another window has written since the edit began", async () => {
    const { id, text: began } = await scratch.notes.add({ slug, text: "a\nb\nc" });
    await scratch.notes.update({ slug, id, text: "a\nb\ntheirs", began });
    expect(await scratch.notes.update({ slug, id, text: "mine\nb\nc", began })).toMatchObject({
      text: "mine\nb\ntheirs",
    });
    const clash = scratch.notes.update({ slug, id, text: "a\nb\nmine", began });
    await expect(clash).rejects.toMatchObject({ code: "CONFLICT" });
  });

  it("lose no change if several happen at once", async () => {
    const texts = Array.from({ length: 12 }, (_, index) => `note ${index}`);
    const notes = await Promise.all(texts.map((text) => scratch.notes.add({ slug, text })));
    // Of 12 notes, 4 are deleted, 4 edited and 4 left alone while one is added, so 9 must remain.
    // If a change started from an old list, it would undo another one.
    await Promise.all([
      ...notes.slice(0, 4).map((note) => scratch.notes.delete({ slug, id: note.id })),
      ...notes.slice(4, 8).map((note) => scratch.notes.update({ slug, id: note.id, text: `${note.text}!` })),
      scratch.notes.add({ slug, text: "last" }),
    ]);
    // Sorted, because the order in which simultaneous notes are added is not part of the promise.
    const left = (await scratch.notes.list({ slug })).map((note) => note.text).sort();
    const expected = [...texts.slice(4, 8).map((text) => `${text}!`), ...texts.slice(8), "last"];
    expect(left).toEqual(expected.sort());
  });

  it.each<[string, string, string]>([
    ["blanks", " \n", "Note is empty"],
    ["too many characters", "x".repeat(20_001), "Note is longer than 20000 characters"],
  ])("refuse %s", async (_, text, message) => {
    const refusal = { code: "BAD_REQUEST", message };
    // Exactly 20,000 characters are still accepted. This note also gives the refused update
    // something real to aim at.
    const { id: noteId } = await scratch.notes.add({ slug, text: "x".repeat(20_000) });
    await expect(scratch.notes.add({ slug, text })).rejects.toMatchObject(refusal);
    await expect(scratch.notes.update({ slug, id: noteId, text })).rejects.toMatchObject(refusal);
    expect(await scratch.notes.list({ slug })).toHaveLength(1);
  });

  it("refuse a 501st note, and an edit of a deleted one", async () => {
    const note = { text: "a", createdAt: "2024-01-01T00:00:00.000Z", editedAt: null };
    const notes = Array.from({ length: 500 }, (_, index) => ({ id: String(index), ...note }));
    // Writes the full list at once instead of adding 500 notes one by one.
    writeFileSync(fileOf("notes.json"), JSON.stringify({ notes }));
    await expect(scratch.notes.add({ slug, text: "b" })).rejects.toMatchObject({
      code: "BAD_REQUEST",
      message: "Note limit reached (500). Delete a note to add more.",
    });
    await expect(scratch.notes.update({ slug, id: "gone", text: "b" })).rejects.toMatchObject({
      code: "NOT_FOUND",
      message: "Note not found",
    });
    expect(await scratch.notes.list({ slug })).toEqual(notes);
  });

  // The cases are broken JSON, a list where an object belongs, `notes` that is not a list, and a
  // note with a numeric ID and missing fields. None may be taken for an empty list, or the next
  // note would overwrite what is there.
  it.each(["{", "[]", '{"notes":{}}', '{"notes":[{"id":1}]}'])(
    "leave a file that contains %s as it is",
    async (text) => {
      writeFileSync(fileOf("notes.json"), text);
      const message = `${fileOf("notes.json")} exists but could not be read; refusing to overwrite it.`;
      await expect(scratch.notes.list({ slug })).rejects.toThrow(message);
      await expect(scratch.notes.add({ slug, text: "a" })).rejects.toThrow(message);
      expect(readFileSync(fileOf("notes.json"), "utf8")).toBe(text);
    },
  );
});

describe("clips", () => {
  const card = { cardId: "1a2b3c", cardTitle: "Fix it" };
  const add = (text: string) => scratch.clips.add({ slug, text, ...card });
  const texts = async () => (await scratch.clips.list({ slug })).map((clip) => clip.text);

  it("show the newest first, each text once", async () => {
    const [first] = await add("a");
    expect(first).toEqual({ id: expect.any(String), text: "a", ...card, createdAt: time });
    await add("b");
    const [again, ...older] = await add("a");
    // Copying "a" again makes a new clip with its own ID; the old one is gone, so only "b"
    // follows.
    expect(again?.id).not.toBe(first?.id);
    expect(older.map((clip) => clip.text)).toEqual(["b"]);
    await scratch.clips.delete({ slug, id: again?.id ?? "" });
    expect(await texts()).toEqual(["b"]);
    await scratch.clips.clear({ slug });
    // Clearing leaves the file in place with an empty list.
    expect(readFile("clips.json")).toEqual({ clips: [] });
  });

  it("keep the newest 25", async () => {
    // Adds 26 clips, numbered 0 to 25. One is too many, so "clip 0" drops out and "clip 1" becomes
    // the last.
    for (let index = 0; index <= 25; index += 1) await add(`clip ${index}`);
    const kept = await texts();
    expect([kept.length, kept[0], kept.at(-1)]).toEqual([25, "clip 25", "clip 1"]);
  });

  it("refuse what is empty or too long", async () => {
    await expect(add(" ")).rejects.toThrow("Clip is empty");
    // One character over the limit of 262,144.
    await expect(add("x".repeat(262_145))).rejects.toThrow("Clip is longer than 262144 characters");
  });
});

describe("the project", () => {
  it("must be on this machine", async () => {
    await expect(scratch.notes.list({ slug: "none" })).rejects.toMatchObject({
      code: "NOT_FOUND",
      message: "Unknown project: none",
    });
    // These fail on their form, with a different message from the well-formed but unknown "none"
    // above.
    for (const slug of ["..", "a/b", "."]) {
      await expect(scratch.clips.clear({ slug })).rejects.toThrow("Invalid project slug");
    }
  });

  it("accepts no unknown fields", async () => {
    const note = { slug, text: "a", pinned: true };
    await expect(scratch.notes.add(note)).rejects.toMatchObject({ code: "BAD_REQUEST" });
    expect(await scratch.notes.list({ slug })).toEqual([]);
  });

  // Calls `addNote` directly, past the router's lookup, as if the project had been removed after
  // that check. Writing the note must fail and not bring the folder back.
  it("isn't recreated by a late note", async () => {
    const { addNote } = await import("./notes.js");
    rmSync(getProjectDir(slug), { recursive: true });
    await expect(addNote(slug, "late")).rejects.toMatchObject({ code: "NOT_FOUND" });
  });
});
