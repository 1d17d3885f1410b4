/*
 * Checks which files the upload functions refuse, what they request and how they report a failed
 * answer. A stubbed fetch stands in for the server: answerUploads sets its answer and returns the
 * mock, whose calls then show the requested address. The stub is removed after each test.
 */
import { afterEach, describe, expect, it, vi } from "vitest";
import {
  firstAllowedDroppedFile,
  isUploadAllowed,
  uploadBlueprintImage,
  uploadFile,
  uploadFocusFile,
} from "./uploads.js";

afterEach(() => vi.unstubAllGlobals());

function answerUploads(status: number, body: string) {
  const fetch = vi.fn(async (_url: string, _request: object) => new Response(body, { status }));
  vi.stubGlobal("fetch", fetch);
  return fetch;
}

/**
 * Overrides the size of an empty file, so that tests at the limit don't need 50 MB of memory.
 */
const sized = (size: number) => Object.defineProperty(new File([], "big.png"), "size", { value: size });
const task = { type: "task", taskId: "4f2a9" } as const;

// Only the last ending counts, in upper or lower case, so a.sh.txt passes although it contains
// .sh.
it.each([
  ["RUN.EXE", false],
  ["a.sh", false],
  ["a.sh.txt", true],
  ["noending", true],
])("%s may be uploaded: %s", (name, isAllowed) => expect(isUploadAllowed({ name })).toBe(isAllowed));

describe("uploadFile", () => {
  // The huge file is one byte over 50 * 1024 * 1024 = 52,428,800. Its message says 50.1 MB,
  // because rounding to the nearest tenth would show the permitted 50.
  it.each([
    [
      "an executable",
      new File(["x"], "a.SH"),
      "Blocked file type: a.SH. Executable files cannot be uploaded.",
    ],
    ["a huge file", sized(52_428_801), "big.png has 50.1 MB, 50 MB is the most."],
  ])("refuses %s before sending anything", async (_, file, sentence) => {
    const fetch = answerUploads(200, "{}");
    await expect(uploadFile(task, file)).rejects.toThrow(sentence);
    expect(fetch).not.toHaveBeenCalled();
  });

  it("accepts the largest allowed file", async () => {
    const fetch = answerUploads(200, '{"absolutePath":"/a"}');
    expect(await uploadFile(task, sized(52_428_800))).toEqual({ absolutePath: "/a" });
    expect(fetch.mock.calls[0]?.[0]).toBe("/api/upload-image?taskId=4f2a9&filename=big.png");
  });

  // A status of 200 isn't enough: a body that isn't JSON fails as well, and then the status is all
  // there is to report.
  it.each([
    ["the server's reason", 413, '{"error":"Too much."}', "Too much."],
    ["the status", 502, "<html>", "HTTP 502"],
    ["an answer that is none", 200, "<html>", "HTTP 200"],
  ])("fails with %s", async (_, status, body, sentence) => {
    answerUploads(status, body);
    await expect(uploadFile(task, new File([], "a.png"))).rejects.toThrow(sentence);
  });

  it("encodes names so that they arrive unchanged", async () => {
    const fetch = answerUploads(200, "{}");
    await uploadFocusFile("s&1", new File([], "a&b=ü.txt"));
    await uploadBlueprintImage("b1", "board", new Blob());
    // The requested address is relative, so URL needs a base to parse it. The host itself doesn't
    // matter.
    const queries = fetch.mock.calls.map(([url]) =>
      Object.fromEntries(new URL(url, "http://page").searchParams),
    );
    expect(queries).toEqual([
      { focus: "s&1", kind: "file", filename: "a&b=ü.txt" },
      { blueprint: "b1", filename: "board.png" },
    ]);
  });
});

it("takes the first allowed file of a paste, even if it only comes as an item", () => {
  const [script, picture] = [new File([], "a.sh"), new File([], "b.png")];
  // An item may also be text, for which getAsFile returns null, so the search has to skip such
  // items.
  const item = (file: File | null) => ({ kind: file ? "file" : "string", getAsFile: () => file });
  const transfer = (files: File[], items: (File | null)[]) => ({ files, items: items.map(item) });
  expect(firstAllowedDroppedFile(transfer([script, picture], []))).toBe(picture);
  expect(firstAllowedDroppedFile(transfer([], [null, script, picture]))).toBe(picture);
  expect(firstAllowedDroppedFile(transfer([script], [script]))).toBeNull();
});
