/*
 * Runs whole loads against an in-memory world and checks what the run counts, sends, stores and
 * leaves for the next run. A test fills the world with documents, makes parts of it fail through
 * hooks and flags, and calls load, which passes the fakes to the real runBrainLoad. Watermarks,
 * retries and item lines are read back through the real state functions. The world remembers
 * documents and runs between loads, so several loads in one test act like runs that follow each
 * other.
 */
import { beforeEach, describe, expect, it } from "vitest";
import type { BrainLoadProfile } from "../../../common/records/brain-load.js";
import { openSandbox } from "../../../test/bench/index.js";
import { AgentOutputError, AgentUnavailableError } from "../../agents/agent/structured-call.js";
import type { DriveFileMeta, GoogleServices } from "../../agents/google-services.js";
import { GoogleAuthError } from "../../integrations/mail/google-auth-error.js";
import { ServiceUnreachableError } from "../../lib/outside-fetch.js";
import { refusedBy } from "../../store/cloud/cloud-error.js";
import type { IngestPayload } from "./brain-load-client.js";
import type { BrainLoadDeps } from "./deps.js";
import { linesOfRun } from "./item-lines.js";
import { lowerWatermarksForReload } from "./procedures.js";
import { runBrainLoad } from "./run.js";
import { Pacer } from "./sources/pacer.js";
import { readRetries, readWatermarks } from "./state.js";

const profile: BrainLoadProfile = {
  clientSlug: "acme",
  clientName: "Acme",
  sources: {
    geminiNotes: { enabled: false, folderIds: [] },
    drive: { folderIds: ["a"], fileIds: [] },
    gmail: { labelIds: [], query: "" },
  },
  domains: [],
  agent: { agentId: "claude", model: null },
  schedule: "manual",
  backfillFrom: "2026-01-01",
  itemCap: 5,
  saveTo: null,
};

const NOTHING = { folderIds: [], fileIds: [] };
/**
 * Later than backfillFrom in the profile, so the documents fall within the period that is read.
 */
const START = Date.parse("2026-02-01T00:00:00Z");
/**
 * The fake agent quotes this sentence as its evidence, so the text that add writes by default
 * contains it.
 */
const evidence = "One sentence that every document holds.";
const refuse = (status: number, error = "No") => refusedBy(status, { error }, true);

interface Doc {
  folder: string;
  modifiedAt: number;
  text: string;
  download?: () => void;
}

/** Drive, the team cloud and the agent, all in memory. Tests can make each of them fail. */
class World {
  /**
   * Adding a document under a known ID replaces it, which is how tests make a new version.
   */
  docs = new Map<string, Doc>();
  /** The versions that were read, by source key. */
  done = new Map<string, { version: string; runId: string }>();
  requests: IngestPayload[] = [];
  runs: { id: string; status: string; failed: unknown[] }[] = [];
  /**
   * Null means that the cloud has no profile for the client yet.
   */
  profileText: string | null = "Known.";
  /** The prompts that the agent got. */
  asked: string[] = [];
  downloads: string[] = [];
  /**
   * The number of facts that the fake agent finds in each text. The check step returns the same
   * number of verdicts.
   */
  facts = 1;
  /**
   * What the run gets when it reads the setup again. Tests change it to simulate an edit during a
   * run.
   */
  setup: BrainLoadProfile | null = profile;
  /**
   * Called with the prompt of each extraction, but not for the other prompts. It throws to make
   * the agent fail.
   */
  agent = (_source: string) => {};
  agentIsUp = true;
  /**
   * Called with "check", "ingest" or "finish" before the fake cloud does that work. If it throws,
   * the cloud's state stays as it was.
   */
  cloud = (_call: string) => {};
  googleIsUp = true;
  hasAccount = true;

  add(id: string, minutes: number, more: Partial<Doc> = {}): void {
    this.docs.set(id, {
      folder: "a",
      modifiedAt: START + minutes * 60_000,
      text: `${id}. ${evidence}`,
      ...more,
    });
  }

  private meta([id, { modifiedAt }]: [string, Doc]): DriveFileMeta {
    const modifiedTime = new Date(modifiedAt).toISOString();
    return { id, name: id, mimeType: "application/vnd.google-apps.document", modifiedTime };
  }

  private google(): Partial<GoogleServices> {
    const reach = () => {
      if (!this.googleIsUp) throw new ServiceUnreachableError("Google");
    };
    return {
      // Answers from the query's text, so the search must contain a time and a folder in this
      // form. Without a time, since is NaN and nothing is found. The comparison is strict, so a
      // document exactly at the given time isn't found again.
      searchDriveFiles: async (query) => {
        reach();
        const since = Date.parse(/modifiedTime > '([^']+)'/.exec(query)?.[1] ?? "");
        const folder = /'([^']+)' in parents/.exec(query)?.[1];
        const found = [...this.docs].filter(([, doc]) => doc.folder === folder && doc.modifiedAt > since);
        return found.map((entry) => this.meta(entry));
      },
      getDriveFileMeta: async (id) => {
        reach();
        const doc = this.docs.get(id);
        if (!doc) throw Object.assign(new Error("gone"), { status: 404 });
        return this.meta([id, doc]);
      },
      exportDriveFileText: async (id) => {
        reach();
        this.downloads.push(id);
        const doc = this.docs.get(id);
        // The hook runs in the middle of the download, so it can throw or change the world at that
        // moment.
        doc?.download?.();
        return doc?.text ?? "";
      },
    };
  }

  deps(): BrainLoadDeps {
    // Rejects, so that a test fails if the run makes a cloud call that has no fake.
    const unused = async () => {
      throw new Error("not expected");
    };
    // Google functions that have no fake come from the stub, which throws when they are called.
    return {
      google: { ...stub, ...this.google() },
      token: async () => {
        if (!this.hasAccount) throw new GoogleAuthError("not-connected", "Gmail is not connected.");
        return "token";
      },
      pacer: new Pacer(1e9, 1e8),
      checkRetryMs: 0,
      linkedProjects: async () => [],
      knowledge: async () => [],
      agentAnswers: async () => this.agentIsUp,
      readSetup: async () => this.setup,
      // Tells the prompts apart by how the system text starts: "You extract", "You check", or
      // anything else for the profile. New wording at the start of those prompts needs a change
      // here too.
      agentCall: async (_agent, system, prompt, schema) => {
        this.asked.push(`${system}\n${prompt}`);
        if (system.startsWith("You extract")) {
          this.agent(prompt);
          // Date and title are copied from the prompt, so the facts carry those of the document
          // that was read.
          const date = /^Date: (.*)$/m.exec(prompt)?.[1];
          const title = /^Title: (.*)$/m.exec(prompt)?.[1];
          const candidate = {
            kind: "fact",
            title,
            statement: "S",
            date,
            speakers: [],
            evidence,
            confidence: 1,
          };
          return schema.parse({ candidates: Array.from({ length: this.facts }, () => candidate) });
        }
        if (!system.startsWith("You check")) return schema.parse({ profile: "P" });
        const verdict = { supported: true, aboutClient: true, speakerCorrect: true, reason: "" };
        // Each fact needs a verdict with its own index. All of them pass, so no fact is lost in
        // the check.
        return schema.parse({
          results: Array.from({ length: this.facts }, (_, index) => ({ index, ...verdict })),
        });
      },
      client: {
        listBrains: async () => [],
        overview: unused,
        setClientBrain: unused,
        createBrain: unused,
        setProjects: unused,
        listRuns: unused,
        runEvents: unused,
        backfillRun: unused,
        undo: unused,
        heartbeat: async () => {},
        reload: async (_client, runId) => {
          // Forgets the documents whose latest version was sent by this run, so the next check
          // reports them as not read.
          const cleared = [...this.done].filter(([, entry]) => entry.runId === runId).map(([key]) => key);
          for (const key of cleared) this.done.delete(key);
          return { cleared, mine: true };
        },
        startRun: async () => {
          const id = `run-${this.runs.length + 1}`;
          this.runs.push({ id, status: "running", failed: [] });
          return {
            id,
            clientSlug: "acme",
            startedAt: "",
            status: "running",
            runnerName: "",
            groupId: null,
            groupName: null,
            mine: true,
            counts: null,
          };
        },
        finishRun: async (_client, id, status, counts) => {
          this.cloud("finish");
          const run = this.runs.find((each) => each.id === id);
          // A run can be completed only once. A second try, or an unknown ID, gets a 409.
          if (run?.status !== "running") throw refuse(409);
          Object.assign(run, { status, failed: counts.failed });
        },
        checkItems: async (_client, _saveTo, items) => {
          this.cloud("check");
          // A document counts as read only in the same version, so a changed one is read again.
          const known = items.filter(
            ({ sourceKey, version }) => this.done.get(sourceKey)?.version === version,
          );
          return { done: new Set(known.map(({ sourceKey }) => sourceKey)), blocked: new Set() };
        },
        getProfile: async () => ({
          id: this.profileText === null ? null : "p",
          body: this.profileText ?? "",
          signals: { used: [], undone: [] },
        }),
        putProfile: async () => {},
        ingest: async (_client, payload) => {
          this.cloud("ingest");
          this.requests.push(payload);
          // Only the payload's items are marked as read. A request that has entries but no items
          // leaves its document open.
          for (const { sourceKey, version } of payload.items) {
            this.done.set(sourceKey, { version, runId: payload.runId });
          }
          return payload.entries.map((_, index) => ({ index, action: "ADD" as const }));
        },
      },
    };
  }

  load(setup: Partial<BrainLoadProfile> = {}) {
    const began = { ...profile, ...setup };
    // The run and the stored setup start out the same, so the run sees a change only if a test
    // makes one later.
    this.setup = began;
    return runBrainLoad(began, "manual", this.deps());
  }
}

const unexpected = () => {
  throw new Error("not expected");
};
const stub: GoogleServices = {
  getGmailAccessToken: unexpected,
  readCredentials: unexpected,
  composeMimeMessage: unexpected,
  createGmailDraft: unexpected,
  listGmailMessages: unexpected,
  getMessagesMetadata: unexpected,
  getGmailMessage: unexpected,
  getGmailThread: unexpected,
  headerValue: unexpected,
  messageBodyText: unexpected,
  searchDriveFiles: unexpected,
  getDriveFileMeta: unexpected,
  exportDriveFileText: unexpected,
  downloadDriveFile: unexpected,
};

let world: World;
// A new world for each test also means that run IDs start at run-1 again.
beforeEach(() => {
  openSandbox({ apply: true });
  world = new World();
});

it("reads the oldest items up to the limit, and stops the watermark before the rest", async () => {
  // The documents are added out of order, so the test would fail if they were read in the order of
  // the map.
  for (const minute of [3, 1, 2]) world.add(`d${minute}`, minute);
  const { counts } = await world.load({ itemCap: 1 });
  expect(counts).toMatchObject({ scanned: 3, sentToLlm: 1, created: 1, skipped: { "over-cap": 2 } });
  // Only d1 was read, so the watermark stops at its time, one minute after the start. d2 and d3
  // stay ahead of it for the next run.
  expect(await readWatermarks("acme")).toMatchObject({ drive: START + 60_000 });
});

it("names the client in each of the agent's prompts", async () => {
  world.profileText = null;
  world.add("notes", 1);
  await world.load({ clientName: "Müller Bau" });
  // The length counts too: without a stored profile, this run must ask the agent exactly four
  // times.
  expect(world.asked.map((text) => text.includes("Müller Bau"))).toEqual([true, true, true, true]);
});

it("sends an item's many facts in several requests, and marks it as read with the last one", async () => {
  world.facts = 120;
  world.add("long", 1);
  const { runId } = await world.load();
  // 120 facts are split into 50, 50 and 20. The item comes with the last request, so a run that
  // breaks off earlier leaves the document unread.
  expect(world.requests.map(({ entries, items }) => [entries.length, items.length])).toEqual([
    [50, 0],
    [50, 0],
    [20, 1],
  ]);
  const lines = await linesOfRun("acme", runId);
  expect(lines).toMatchObject([{ key: "drive:long", status: "done" }]);
  expect(lines[0]?.entries).toHaveLength(120);
});

describe("failures", () => {
  // The same error can have two results. If the agent still answers afterwards, the text is to
  // blame. If it doesn't, the run ends.
  const outOfOrder = () => {
    throw new AgentUnavailableError("claude exited 1: too long", true);
  };

  it("skips a text that the agent fails on, but ends the run if the agent isn't available", async () => {
    world.add("bad", 1);
    world.add("good", 2);
    // The full stop matters: it matches the start of the document's text, "bad. One sentence".
    world.agent = (source) => source.includes("bad.") && outOfOrder();
    expect((await world.load()).counts).toMatchObject({
      created: 1,
      failed: [{ item: "drive:bad", reason: "agent-output-invalid" }],
    });
    world.agentIsUp = false;
    await expect(world.load()).rejects.toThrow("too long");
    expect(world.runs.at(-1)).toMatchObject({
      status: "failed",
      failed: [{ item: "agent", reason: "agent-unavailable" }],
    });
    // The document has now failed in two runs, but the second failure was the agent's, so the
    // number of attempts stays at 1.
    expect(await readRetries("acme")).toMatchObject({ "drive:bad": { attempts: 1 } });
  });

  it("reports that Google isn't connected as the reason why a source failed", async () => {
    world.hasAccount = false;
    expect((await world.load()).counts.failed).toEqual([{ item: "drive", reason: "not-connected" }]);
  });

  it("reports a mail provider's domain in an older setup", async () => {
    expect((await world.load({ domains: ["gmail.com"] })).counts.failed).toEqual([
      { item: "gmail.com", reason: "mail-provider" },
    ]);
  });

  it("doesn't count a failure of Google as a failed attempt for the document", async () => {
    world.add("first", 1, {
      download: () => {
        // Google stays down after this, so another try in the same run fails as well.
        world.googleIsUp = false;
        throw new ServiceUnreachableError("Google");
      },
    });
    expect((await world.load()).counts.failed).toEqual([{ item: "drive:first", reason: "rate-limited" }]);
    // An attempt counted here would bring the document closer to being given up, although nothing
    // is wrong with it.
    expect(await readRetries("acme")).toEqual({});
  });

  it("gives up a document after three attempts, until it changes", async () => {
    world.add("bad", 1);
    world.agent = () => {
      throw new AgentOutputError("nonsense");
    };
    const reasons: unknown[] = [];
    // The world is kept between the three loads. The third failure reaches the limit, so its
    // reason gets the "failed-permanent:" prefix.
    for (let run = 0; run < 3; run++) reasons.push((await world.load()).counts.failed[0]?.reason);
    const invalid = "agent-output-invalid";
    expect(reasons).toEqual([invalid, invalid, `failed-permanent:${invalid}`]);
    // Giving up settles the document, so the watermark moves past it and the next search doesn't
    // find it.
    expect((await world.load()).counts).toMatchObject({ scanned: 0 });
    // The later time puts the document ahead of the watermark again. As a new version it starts at
    // one attempt, so the reason has no prefix.
    world.add("bad", 9, { text: "New." });
    expect((await world.load()).counts.failed).toEqual([{ item: "drive:bad", reason: invalid }]);
  });

  it("ends the run if the item check fails, and reports a run as failed if the cloud refuses to complete it", async () => {
    world.add("doc", 1);
    world.cloud = (call) => {
      if (call === "check") throw refuse(503, "Busy");
    };
    await expect(world.load()).rejects.toThrow("Busy");
    expect(world.runs[0]).toMatchObject({
      status: "failed",
      failed: [{ item: "brain", reason: "no-answer" }],
    });
    let ends = 0;
    world.cloud = (call) => {
      // Refuses only the first report. The run then reports again, this time as failed, and that
      // one gets through.
      if (call === "finish" && ends++ === 0) throw refuse(409, "Too late");
    };
    await expect(world.load()).rejects.toThrow("Too late");
    expect(world.runs[1]).toMatchObject({ status: "failed" });
  });
});

it("reports the end of a run again before the next one, if the first report got lost", async () => {
  world.cloud = (call) => {
    // Unlike a refusal, this error doesn't say whether the cloud got the report, so the run stays
    // open there.
    if (call === "finish") throw new Error("fetch failed");
  };
  await expect(world.load()).rejects.toThrow("fetch failed");
  expect(world.runs[0]?.status).toBe("running");
  world.cloud = () => {};
  await world.load();
  // The second load first completes run-1 with its real result, then does its own work.
  expect(world.runs.map(({ status }) => status)).toEqual(["done", "done"]);
});

it.each<[string, "downloaded" | "read by the agent", Partial<BrainLoadProfile> | null]>([
  ["has another department", "read by the agent", { saveTo: "sales" }],
  ["has another department", "downloaded", { saveTo: "sales" }],
  ["has lost a folder", "read by the agent", { sources: { ...profile.sources, drive: NOTHING } }],
  ["has another domain", "read by the agent", { domains: ["acme.test"] }],
  ["is gone", "read by the agent", null],
])(
  "stops sending once the setup %s while a document is %s, and leaves the rest for the next run",
  async (_, at, now) => {
    // 50 facts fill a request, so each document is sent on its own.
    world.facts = 50;
    // Null stands for a removed setup. Otherwise only the named fields differ from the setup that
    // the run began with.
    const change = () => {
      world.setup = now && { ...profile, ...now };
    };
    world.add("first", 1);
    // The change comes while the second document is being handled, so the test can tell what was
    // sent before it from what came after.
    world.add("second", 2, at === "downloaded" ? { download: change } : {});
    world.add("third", 3);
    if (at !== "downloaded") world.agent = (source) => source.includes("second.") && change();
    const sent = () => world.requests.flatMap(({ items }) => items.map(({ sourceKey }) => sourceKey));
    await expect(world.load()).rejects.toThrow("The setup was changed or removed, so this run has ended.");
    // If the change comes during a download, nothing has been sent yet, not even the first
    // document. If it comes while the agent reads the second one, the first has already gone out.
    expect(sent()).toEqual(at === "downloaded" ? [] : ["drive:first"]);
    expect(world.runs[0]).toMatchObject({ status: "failed" });
    world.agent = () => {};
    // With the first document gone, just the second and the third are left to read in each case.
    world.docs.delete("first");
    // Otherwise the hook would change the setup again and end the next run too.
    for (const doc of world.docs.values()) delete doc.download;
    await world.load();
    expect(sent().slice(-2)).toEqual(["drive:second", "drive:third"]);
  },
);

/** Decides by chance, but always the same way for the same seed. */
function dice(seed: number): (chance: number) => boolean {
  let state = seed;
  return (chance) => {
    // Each call moves the state on, so one more or one fewer draw changes all later results. With
    // seed 7919 the first state is 382258049, about 0.178 of the range, so a chance of 0.3 is a
    // hit. The seed must not be 0, because the state would then stay 0 and hit on any chance above
    // 0.
    state = (state * 48_271) % 2_147_483_647;
    return state / 2_147_483_647 < chance;
  };
}

it.each([1, 2])("reads every document in the end, whatever fails in between (%i)", async (seed) => {
  const hits = dice(seed * 7_919);
  const folders = ["a"];
  for (let index = 0; index < 40; index++) world.add(`d${index}`, index, { folder: hits(0.3) ? "b" : "a" });
  const fail = (error: Error, chance: number) => {
    if (hits(chance)) throw error;
  };
  // A factor for the chances of failure: 1 keeps them as given, and 0 turns them off, since no
  // draw is below 0.
  let calm = 1;
  world.agent = () => {
    fail(new AgentOutputError("nonsense"), 0.15 * calm);
    fail(new AgentUnavailableError("down", hits(0.5)), 0.05 * calm);
  };
  world.cloud = () => fail(refuse(503), 0.1 * calm);
  // Copies the list of folders, so that adding one later doesn't change the setup of an earlier
  // run.
  const setup = () => ({ sources: { ...profile.sources, drive: { folderIds: [...folders], fileIds: [] } } });

  for (let round = 0; round < 60; round++) {
    // The last 20 rounds run without failures, so that what is still open can be finished.
    if (round === 40) calm = 0;
    // Folder b joins late. Its documents can be older than the watermark by then, but they must
    // still be read.
    if (round === 10) folders.push("b");
    world.googleIsUp = !hits(0.1 * calm);
    if (round < 30 && hits(0.3)) {
      // Rounds 0 to 29 give d0 to d37, so this always changes a known document. The new time, at
      // least 100 minutes after the start, is later than that of any first version. The document
      // may also move from b to a.
      const id = `d${Math.floor(round * 1.3)}`;
      world.add(id, 100 + round, { folder: "a", text: `${id} anew in ${round}. ${evidence}` });
    }
    // Not awaited yet, so that the reload below can happen during the run. A failed run is
    // expected here and must not end the test.
    const loading = world.load(setup()).catch(() => undefined);
    if (round < 35 && hits(0.2)) {
      // Takes the last run but one, or run-1 while there are at most two.
      const runId = `run-${Math.max(1, world.runs.length - 1)}`;
      const { cleared } = await world.deps().client.reload("acme", runId);
      // The cloud has forgotten these documents, but the next run finds them only if the watermark
      // goes back as well. The run in progress must not undo that when it saves.
      await lowerWatermarksForReload("acme", runId, cleared);
    }
    await loading;
  }

  const retries = await readRetries("acme");
  const { drive = 0 } = await readWatermarks("acme");
  // A document may be left unread only if it was given up after three attempts.
  const open = [...world.docs].filter(
    ([id]) => !world.done.has(`drive:${id}`) && (retries[`drive:${id}`]?.attempts ?? 0) < 3,
  );
  expect(open).toEqual([]);
  // The watermark must reach the newest document, which shows that nothing holds it back any
  // longer.
  expect(drive).toBe(Math.max(...[...world.docs.values()].map(({ modifiedAt }) => modifiedAt)));
  // Nothing is left to read, because each document was read in its latest version.
  const again = await world.load({ ...setup(), backfillFrom: "2026-01-02", itemCap: 100 });
  expect(again.counts.sentToLlm).toBe(0);
});
