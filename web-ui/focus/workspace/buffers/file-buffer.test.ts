import { createHash } from "node:crypto";
import { beforeEach, describe, expect, it } from "vitest";
import { diffLines } from "../../../shell/diff/line-changes.js";
import { FileBuffer } from "./file-buffer.js";
import type { ReadFile } from "./file-port.js";

const hashOf = (text: string) => createHash("sha1").update(text).digest("hex");

class Editor {
  private saved: string;
  constructor(public text: string) {
    this.saved = text;
  }
  getValue = () => this.text;
  applyExternal = (text: string) => {
    const lines = this.text === text ? null : diffLines(this.text, text);
    this.text = text;
    return lines;
  };
  replaceText = (text: string) => {
    this.text = text;
  };
  markSaved = (text: string) => {
    this.saved = text;
  };
  get isDirty() {
    return this.text !== this.saved;
  }
}

/** Creates an error like those of the server. */
const refusal = (code: string, cause?: object) => Object.assign(new Error(code), { data: { code, cause } });

let disk: Map<string, string>;
/** Runs when a write has reached the disk, before its response. */
let afterWrite: () => void;
let format: (text: string) => string;
let failures: string[];
/** Every text that was saved. */
let saves: string[];

const files = {
  async read(path: string): Promise<ReadFile> {
    const content = disk.get(path);
    await Promise.resolve();
    if (content === undefined) throw refusal("NOT_FOUND");
    return {
      kind: "text",
      size: content.length,
      hash: hashOf(content),
      content,
      eol: "lf",
      readOnly: false,
    };
  },
  async write({ path, content, baseHash }: { path: string; content: string; baseHash: string | null }) {
    const current = disk.get(path);
    const currentHash = current === undefined ? null : hashOf(current);
    if (currentHash !== baseHash) throw refusal("CONFLICT", { type: "FILE_CONFLICT", currentHash });
    const saved = format(content);
    disk.set(path, saved);
    saves.push(saved);
    await Promise.resolve();
    afterWrite();
    return { hash: hashOf(saved), formatter: null, ...(saved !== content && { content: saved }) };
  },
};

async function open(path: string) {
  const buffer = new FileBuffer<Editor>(path, {
    files,
    languageOf: () => ({ language: null, languageSource: "none" }),
    reportFailure: (sentence) => failures.push(sentence),
    saved: () => {},
  });
  await buffer.load();
  const { record } = buffer;
  if (record.kind !== "text") throw new Error(`No text: ${record.kind}`);
  const editor = new Editor(record.initialText);
  buffer.editor.current = editor;
  return { buffer, editor };
}

const conflictOf = ({ record }: FileBuffer<Editor>) => (record.kind === "text" ? record.conflict : undefined);

beforeEach(() => {
  disk = new Map([["a", "one\ntwo\n"]]);
  afterWrite = () => {};
  format = (text) => text;
  failures = [];
  saves = [];
});

describe("an open file", () => {
  it("keeps what is typed while a formatter is still changing the saved text", async () => {
    const { buffer, editor } = await open("a");
    format = (text) => text.replaceAll("x", "X");
    editor.text = "x";
    afterWrite = () => {
      editor.text = "xy";
    };
    expect(await buffer.save()).toBe(true);
    expect([disk.get("a"), editor.text, buffer.isDirty()]).toEqual(["X", "xy", true]);
    afterWrite = () => {};
    expect(await buffer.save()).toBe(true);
    expect([disk.get("a"), editor.text, buffer.isDirty()]).toEqual(["Xy", "Xy", false]);
  });

  it("applies a change from outside, but reports a conflict if there is unsaved text", async () => {
    const { buffer, editor } = await open("a");
    disk.set("a", "one\n2\n");
    expect(await buffer.applyDiskChange(true)).toMatchObject({ firstLine: 2 });
    editor.text = "mine";
    disk.set("a", "theirs");
    await buffer.applyDiskChange(true);
    expect([editor.text, conflictOf(buffer)]).toEqual(["mine", { currentHash: hashOf("theirs") }]);
    expect(await buffer.save()).toBe(false);
    expect(disk.get("a")).toBe("theirs");
    expect(await buffer.keepMine()).toBe(true);
    expect([disk.get("a"), conflictOf(buffer)]).toEqual(["mine", null]);
  });

  it.each([
    ["comes back unchanged", () => disk.set("a", "one\ntwo\n")],
    ["comes to hold what is typed", () => disk.set("a", "mine")],
  ])("has no conflict any more when its file %s", async (_, restore) => {
    const { buffer, editor } = await open("a");
    editor.text = "mine";
    disk.delete("a");
    await buffer.applyDiskChange(false);
    expect(conflictOf(buffer)).toEqual({ currentHash: null });
    restore();
    await buffer.applyDiskChange(false);
    expect([conflictOf(buffer), editor.text]).toEqual([null, "mine"]);
  });

  it("recognizes its own text after a save without a response", async () => {
    const { buffer, editor } = await open("a");
    editor.text = "mine";
    afterWrite = () => {
      throw new Error("cut");
    };
    expect(await buffer.save()).toBe(false);
    expect(failures).toEqual(["Could not save a: cut"]);
    afterWrite = () => {};
    expect(await buffer.save()).toBe(true);
    expect([disk.get("a"), buffer.isDirty(), conflictOf(buffer)]).toEqual(["mine", false, null]);
  });

  it("keeps a byte order mark in the file, but out of the editor", async () => {
    disk.set("a", "\ufeffone");
    const { buffer, editor } = await open("a");
    expect(editor.text).toBe("one");
    editor.text = "none";
    await buffer.save();
    expect(disk.get("a")).toBe("\ufeffnone");
  });

  it("is saved under the name that it got during the save", async () => {
    const { buffer, editor } = await open("a");
    editor.text = "mine";
    afterWrite = () => {
      disk.set("b", disk.get("a") ?? "");
      disk.delete("a");
      buffer.path = "b";
    };
    await buffer.save();
    afterWrite = () => {};
    editor.text = "more";
    expect(await buffer.save()).toBe(true);
    expect([...disk]).toEqual([["b", "more"]]);
  });
});

it("loses no typed text, and never overwrites text that wasn't shown", async () => {
  let seed = 11;
  const random = (below: number) => {
    seed = (seed * 48_271) % 2_147_483_647;
    return seed % below;
  };
  for (let round = 0; round < 150; round += 1) {
    disk = new Map([["a", "start\n"]]);
    const { buffer, editor } = await open("a");
    let typed = "";
    let count = 0;
    const steps = [
      () => {
        count += 1;
        typed = `typed ${count}`;
        editor.text = `${editor.text}${typed}\n`;
      },
      () => void buffer.save(),
      () => {
        count += 1;
        disk.set("a", `foreign ${count}\n`);
        if (random(3) > 0) void buffer.applyDiskChange(true);
      },
      () => {
        disk.delete("a");
        void buffer.applyDiskChange(false);
      },
      () => void buffer.applyDiskChange(false),
      () => {
        afterWrite = () => {
          afterWrite = () => {};
          throw new Error("cut");
        };
      },
    ];
    for (let step = 0; step < 12; step += 1) {
      steps[random(steps.length)]?.();
      for (let ticks = random(8); ticks > 0; ticks -= 1) await Promise.resolve();
    }
    afterWrite = () => {};
    await buffer.applyDiskChange(false);
    const onDisk = disk.get("a");
    // The typed text must be in the editor, or must have been saved before another program replaced the file.
    const isKept = [editor.text, ...saves].some((text) => text.includes(typed));
    const isToldOrShown = onDisk === editor.text || conflictOf(buffer) !== null || buffer.isDirty();
    expect([round, isKept, isToldOrShown]).toEqual([round, true, true]);
    if (conflictOf(buffer)) {
      const before = disk.get("a");
      await buffer.save();
      expect(disk.get("a")).toBe(before);
    }
  }
});
