/*
 * Checks the reducer with two tables: one of state, event and next state, and one of events that
 * must change nothing. The remaining tests compare the texts built from a state, from written
 * paths and from a blueprint's name.
 */
import { describe, expect, it } from "vitest";
import {
  boardsZipName,
  type SyncImagesEvent,
  type SyncImagesState,
  syncButtonLabel,
  syncedMessage,
  syncImagesReducer,
} from "./sync-images.js";

/**
 * The tables share these states. Their counts fit together: starting with a total of 3 must give
 * exactly the capturing state below.
 */
const idle: SyncImagesState = { kind: "idle" };
const capturing: SyncImagesState = { kind: "capturing", done: 0, total: 3 };
const uploading: SyncImagesState = { kind: "uploading", done: 1, total: 3 };
const failed: SyncImagesState = { kind: "failed", message: "No" };

describe("the pictures of a sync", () => {
  // The failure rows also cover errors without a usable text: a message of blanks and the number 7
  // both end in the fallback.
  it.each<[SyncImagesState, SyncImagesEvent, SyncImagesState]>([
    [idle, { type: "start", total: 3 }, capturing],
    [capturing, { type: "capture-progress", done: 2, total: 3 }, { kind: "capturing", done: 2, total: 3 }],
    [capturing, { type: "upload-progress", done: 1, total: 3 }, uploading],
    [uploading, { type: "uploaded" }, idle],
    [failed, { type: "dismiss" }, idle],
    [
      capturing,
      { type: "capture-failed", boardKey: "root", error: new Error("  ") },
      { kind: "failed", message: "Board root: Rendering failed" },
    ],
    [uploading, { type: "upload-failed", error: new Error("Full") }, { kind: "failed", message: "Full" }],
    [uploading, { type: "upload-failed", error: 7 }, { kind: "failed", message: "Upload failed" }],
  ])("change their state: %o, %o", (state, event, next) => {
    expect(syncImagesReducer(state, event)).toEqual(next);
  });

  it.each<[SyncImagesState, SyncImagesEvent]>([
    [uploading, { type: "start", total: 9 }],
    [capturing, { type: "uploaded" }],
    [idle, { type: "capture-progress", done: 1, total: 3 }],
    [uploading, { type: "capture-failed", boardKey: "root", error: "late" }],
    [failed, { type: "upload-progress", done: 1, total: 3 }],
    [idle, { type: "upload-failed", error: "late" }],
  ])("ignore late events: %o, %o", (state, event) => {
    // Compares identity, not content: an ignored event must return the same object, and an equal
    // copy would fail here.
    expect(syncImagesReducer(state, event)).toBe(state);
  });

  it("set the label of the button", () => {
    // With 0 of 3 done the label counts the picture in progress, so 1/3, while 2 of 2 doesn't go
    // on to 3/2. A failed state has no label of its own, so the sync flag decides.
    const labels = [
      syncButtonLabel(capturing, false),
      syncButtonLabel({ kind: "uploading", done: 2, total: 2 }, false),
      syncButtonLabel(failed, true),
      syncButtonLabel(idle, false),
    ];
    expect(labels).toEqual(["Rendering 1/3…", "Uploading 2/2…", "Syncing…", "Sync to project"]);
  });
});

it("names the files that were written", () => {
  // The path that ends in a slash has no file name and is left out.
  expect(syncedMessage(["/a/blueprints/shop.md", "/a/blueprints/shop.json", "/a/"])).toBe(
    "Synced: shop.md, shop.json",
  );
  expect(syncedMessage([])).toBe("Synced");
  expect(boardsZipName("Billing API 2")).toBe("billing-api-2-boards.zip");
  expect(boardsZipName("--")).toBe("blueprint-boards.zip");
});
