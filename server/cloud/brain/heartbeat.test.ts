import { mkdirSync, readFileSync, statSync, writeFileSync } from "node:fs";
import { dirname } from "node:path";
import { afterEach, describe, expect, it, vi } from "vitest";
import { makeRepo, openTeamCloud } from "../../../test/bench/index.js";
import { getBrainSyncLogPath } from "../../store/paths.js";
import { startBrainSyncHeartbeat, stopBrainSyncHeartbeat } from "./heartbeat.js";
import { type BrainSyncLogEntry, noteBrainSyncRun } from "./run-log.js";
import { BRAIN_SYNC_HEARTBEAT_MS, enqueueBrainSync } from "./sync-queue.js";

afterEach(() => void vi.useRealTimers());

describe("the heartbeat of a card", () => {
  it("syncs while the agent runs, and stops with it", async () => {
    vi.useFakeTimers({ toFake: ["setInterval", "clearInterval"] });
    const cloud = await openTeamCloud();
    const folder = await makeRepo();
    let isAlive = true;
    startBrainSyncHeartbeat({
      cardId: "a1b2c",
      slug: "shop",
      folder,
      cloud: { workersUrl: cloud.url, apiToken: cloud.token },
      syncExtra: [],
      isStillSynced: async () => true,
      isAlive: () => isAlive,
    });
    const beat = async () => {
      vi.advanceTimersByTime(BRAIN_SYNC_HEARTBEAT_MS);
      await enqueueBrainSync(async () => undefined);
      return cloud.requestsTo("GET /api/brain/shop/_index").length;
    };
    expect(await beat()).toBe(1);
    expect(await beat()).toBe(2);
    isAlive = false;
    expect(await beat()).toBe(2);
    expect(vi.getTimerCount()).toBe(0);
    stopBrainSyncHeartbeat("a1b2c");
  });
});

describe("the queue", () => {
  it("continues after a sync that hangs", async () => {
    vi.useFakeTimers();
    const order: string[] = [];
    void enqueueBrainSync(() => new Promise(() => order.push("hangs")));
    const failing = enqueueBrainSync(async () => {
      order.push("fails");
      throw new Error("No");
    });
    const next = enqueueBrainSync(async () => order.push("next"));
    failing.catch(() => undefined);
    await vi.advanceTimersByTimeAsync(3 * BRAIN_SYNC_HEARTBEAT_MS - 1);
    expect(order).toEqual(["hangs"]);
    await vi.advanceTimersByTimeAsync(1);
    await next;
    expect(order).toEqual(["hangs", "fails", "next"]);
    await expect(failing).rejects.toThrow("No");
  });
});

describe("the log of syncs", () => {
  const entry: BrainSyncLogEntry = {
    time: "2026-01-01T00:00:00.000Z",
    slug: "shop",
    workspace: "/shop",
    trigger: "heartbeat",
    pulled: [],
    merged: [],
    conflicts: [],
    deferred: [],
  };
  const lines = () => readFileSync(getBrainSyncLogPath(), "utf8").trimEnd().split("\n").length;

  it("has a line for each sync that changed something, and one for each new reason to wait", async () => {
    const waiting = { ...entry, deferred: ["b", "a"] };
    await noteBrainSyncRun(waiting, "rebase");
    await noteBrainSyncRun({ ...entry, deferred: ["a", "b"] }, "rebase");
    await noteBrainSyncRun(entry, null);
    expect(lines()).toBe(1);
    await noteBrainSyncRun(waiting, "rebase");
    await noteBrainSyncRun(waiting, "merge");
    await noteBrainSyncRun({ ...waiting, pulled: ["c"] }, "merge");
    expect(lines()).toBe(4);
  });

  it("starts a new file before it exceeds 4 MiB", async () => {
    const path = getBrainSyncLogPath();
    mkdirSync(dirname(path), { recursive: true });
    const lineLength = JSON.stringify({ ...entry, pulled: ["a"] }).length + 1;
    writeFileSync(path, "x".repeat(4 * 1024 * 1024 - lineLength));
    await noteBrainSyncRun({ ...entry, pulled: ["a"] }, null);
    expect(statSync(path).size).toBe(4 * 1024 * 1024);
    await noteBrainSyncRun({ ...entry, pulled: ["a"] }, null);
    expect([statSync(path).size, statSync(`${path}.1`).size]).toEqual([lineLength, 4 * 1024 * 1024]);
  });
});
