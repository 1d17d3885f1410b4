/*
 * Checks that audit events survive on disk until the team cloud takes them, and that recording
 * never disturbs its caller. The first group drives an outbox directly with stub senders; the
 * second goes through the background recorder to a cloud opened by the test bench. Both use one
 * outbox file, which is deleted before each test. Background work has to be awaited with
 * auditSettled before a test looks at the file or the cloud.
 */
import { appendFileSync, mkdirSync, readFileSync, rmSync, writeFileSync } from "node:fs";
import { dirname, join } from "node:path";
import { afterEach, beforeAll, beforeEach, describe, expect, it, vi } from "vitest";
import { fileSandbox, openTeamCloud, type TeamCloud } from "../../../test/bench/index.js";
import {
  auditMergeResults,
  auditSettled,
  createAuditUploader,
  recordAudit,
  startAuditUploads,
} from "./audit.js";
import { type AuditEvent, AuditOutbox, type NewAuditEvent } from "./audit-outbox.js";

/**
 * Must be the same path that audit.ts builds from the data directory, because the recordAudit
 * tests read back here what the recorder wrote.
 */
const path = join(fileSandbox().dataDir, "audit", "outbox.jsonl");
const event = (subject: string | number): NewAuditEvent => ({
  kind: "push",
  project: "site",
  subject: String(subject),
  detail: {},
});
const subjects = (events: AuditEvent[]) => events.map(({ subject }) => subject);

/** Writes this many events into the outbox at once, as if each had been recorded. */
function fill(count: number): void {
  // The index becomes the id, so the first id left in the file shows how many events were removed.
  // The empty time does no harm, since reading only requires a string id.
  const lines = Array.from({ length: count }, (_, index) => {
    return `${JSON.stringify({ id: `id-${index}`, occurredAt: "", ...event(index) })}\n`;
  });
  mkdirSync(dirname(path), { recursive: true });
  writeFileSync(path, lines.join(""));
}

beforeEach(() => rmSync(path, { force: true }));
afterEach(() => {
  vi.restoreAllMocks();
});

describe("AuditOutbox", () => {
  it("loses no event next to an incomplete line", async () => {
    const outbox = new AuditOutbox(path, () => new Date(0));
    await outbox.record(event("a"));
    // The fragment has no line break, so a plain append would join "b" to it and make both
    // unreadable.
    appendFileSync(path, '{"id":"cut');
    await outbox.record(event("b"));
    expect(subjects(await outbox.read())).toEqual(["a", "b"]);
    expect((await outbox.read())[0]).toMatchObject({
      id: expect.stringMatching(/^[0-9a-f-]{36}$/),
      occurredAt: "1970-01-01T00:00:00.000Z",
    });
  });

  it("sends in batches, oldest first, and keeps everything from the first failure on", async () => {
    // 250 events would make batches of 100, 100 and 50. The second is answered with "keep", so the
    // third is never offered, 150 events stay and id-100 becomes the oldest.
    fill(250);
    const outbox = new AuditOutbox(path);
    const sizes: number[] = [];
    const result = await outbox.flush(async (batch) => {
      sizes.push(batch.length);
      return sizes.length < 2 ? "sent" : "keep";
    });
    expect([sizes, result]).toEqual([[100, 100], { sent: 100, kept: 150 }]);
    expect((await outbox.read())[0]?.id).toBe("id-100");
  });

  it("keeps events that are recorded while it sends, even by other processes", async () => {
    const outbox = new AuditOutbox(path);
    // Shares only the file with the first outbox, not its queue in memory, and so stands in for
    // another process.
    const ofAnotherProcess = new AuditOutbox(path);
    await outbox.record(event("old"));
    const records: Promise<void>[] = [];
    await outbox.flush(async () => {
      // The writes are started but not awaited, so they compete with the rewrite that follows the
      // send. That rewrite must read the file again and remove by id, or it would erase the new
      // events.
      for (let index = 0; index < 20; index++) records.push(ofAnotherProcess.record(event(`new ${index}`)));
      return "sent";
    });
    await Promise.all(records);
    expect(subjects(await outbox.read()).toSorted()).toEqual(
      Array.from({ length: 20 }, (_, index) => `new ${index}`).toSorted(),
    );
  });

  it("drops the oldest events above 5,000", async () => {
    // Even when nothing is sent, a flush trims a file above the limit: of 5,003 events, id-0 to
    // id-2 go.
    fill(5_003);
    const outbox = new AuditOutbox(path);
    expect(await outbox.flush(async () => "keep")).toEqual({ sent: 0, kept: 5_000 });
    expect((await outbox.read())[0]?.id).toBe("id-3");
  });
});

describe("recordAudit", () => {
  let cloud: TeamCloud;
  beforeAll(async () => {
    cloud = await openTeamCloud();
  });
  const access = () => ({ workersUrl: `${cloud.url}/`, apiToken: cloud.token });

  it("keeps events until there is a team cloud, then sends each at once", async () => {
    recordAudit(event("early"));
    await auditSettled();
    expect(subjects(await new AuditOutbox(path).read())).toEqual(["early"]);

    // Starting uploads flushes at once, which sends "early". It was recorded without a cloud
    // address, so it may go to whichever cloud is in use.
    const stop = startAuditUploads(access);
    await auditSettled();
    recordAudit(event("late"));
    await auditSettled();
    stop();
    // After the stop there is no uploader, so the event is stored but not sent.
    recordAudit(event("after"));
    await auditSettled();
    expect(cloud.auditEvents).toMatchObject([{ subject: "early" }, { subject: "late" }]);
    expect(subjects(await new AuditOutbox(path).read())).toEqual(["after"]);
  });

  // "sent" only means that the outbox may forget the batch. A 400 would come back on every retry,
  // so the batch is dropped with one warning, while the other failures keep it silently.
  it.each([
    ["400", { status: 400 }, "sent"],
    ["500", { status: 500 }, "keep"],
    ["a cut connection", { drop: true }, "keep"],
  ])("after %s, the batch is %s", async (_, reply, expected) => {
    const restore = cloud.replace("POST /api/audit", reply);
    const warned = vi.spyOn(console, "error").mockImplementation(() => undefined);
    expect(await createAuditUploader(access)([])).toBe(expected);
    expect(warned).toHaveBeenCalledTimes(expected === "sent" ? 1 : 0);
    restore();
  });

  it("sends nothing without a team cloud", async () => {
    expect(await createAuditUploader(() => null)([])).toBe("keep");
  });

  it("never throws", async () => {
    // A file in place of the directory makes the write fail. The error must end in the log, as
    // recordAudit returns before the write is done.
    rmSync(dirname(path), { recursive: true, force: true });
    writeFileSync(dirname(path), "a file in the way");
    const warned = vi.spyOn(console, "error").mockImplementation(() => undefined);
    recordAudit(event("lost"));
    await auditSettled();
    expect(warned.mock.calls.join()).toMatch(/^\[audit\] could not record an event: /);
    expect(readFileSync(dirname(path), "utf8")).toBe("a file in the way");
    rmSync(dirname(path));
  });
});

// The denied push still gives an event, with ok false, while "api", neither merged nor pushed,
// gives none.
it("auditMergeResults returns an event for each merge and push", () => {
  const results = [
    { repo: "web", result: { merged: true, branchName: "b", push: { state: "denied", branch: "main" } } },
    { repo: "api", result: { merged: false, branchName: "b" } },
  ];
  const common = { project: "site", subject: "card 0a1b2 Fix it" };
  expect(auditMergeResults("site", { id: "0a1b2", title: "Fix it" }, "main", results)).toEqual([
    { ...common, kind: "merge", detail: { branch: "b", into: "main", repo: "web" } },
    { ...common, kind: "push", detail: { branch: "main", state: "denied", ok: false, repo: "web" } },
  ]);
});
