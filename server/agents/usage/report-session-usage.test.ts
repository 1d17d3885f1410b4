import { mkdirSync, writeFileSync } from "node:fs";
import { join } from "node:path";
import { afterEach, beforeAll, beforeEach, describe, expect, it, vi } from "vitest";
import type { Card } from "../../../common/records/board.js";
import { defaultConfig } from "../../../common/records/default-config.js";
import type { SessionRecord } from "../../../common/records/session.js";
import { openTeamCloud, type TeamCloud } from "../../../test/bench/index.js";
import { claudeConfigDir } from "../../lib/claude-config-dir.js";
import { getConfigPath } from "../../store/paths.js";
import { initMintedTokens } from "../../store/tokens/minted-tokens.js";
import { runActivityBackfill } from "./activity-backfill.js";
import { readSubscriptionTier } from "./claude-credential.js";
import { reportSessionUsage } from "./report-session-usage.js";

const NOW = Date.parse("2026-03-10T12:00:00Z");
const record: SessionRecord = {
  taskId: "card-1",
  state: "review",
  pid: null,
  workspacePath: "/nowhere",
  startedAt: "2026-03-10T10:00:00.000Z",
  updatedAt: "",
  lastOutputAt: "",
  exitCode: null,
  latestActivity: null,
  checkpoint: null,
  claudeSessionId: "conversation",
  claudeSessionCapturedAt: null,
  cardTimeMsAtStart: 1_000,
};
const card: Card = {
  id: "card-1",
  title: "",
  prompt: "",
  columnId: "in-progress",
  isolation: "worktree",
  baseRef: "main",
  autoReview: false,
  tags: [],
  createdAt: "",
  updatedAt: "",
  inProgressSince: NOW - 5_000,
  totalTimeMs: 4_000,
};

let cloud: TeamCloud;

beforeAll(async () => {
  cloud = await openTeamCloud();
  writeConfig({ enabled: true });
  await initMintedTokens({
    items: {
      available: () => false,
      read: async () => null,
      write: async () => undefined,
      remove: async () => undefined,
    },
    configPath: getConfigPath(),
    log: () => undefined,
  });
  const message = (id: string, model: string, usage: object) => ({ message: { id, model, usage } });
  const lines = [
    message("m1", "<synthetic>", {}),
    message("m2", "opus", { input_tokens: 10, output_tokens: 1, cache_read_input_tokens: 100 }),
    message("m2", "opus", { input_tokens: 10, output_tokens: 1, cache_read_input_tokens: 100 }),
    { ...message("m3", "haiku", { input_tokens: 5, cache_creation_input_tokens: 7 }), total_cost_usd: 0.5 },
    { type: "user", timestamp: "2026-03-10T10:00:00Z", message: { content: "go" } },
    { type: "assistant", timestamp: "2026-03-10T10:01:00Z" },
    { total_cost_usd: 0.75 },
  ];
  const folder = join(claudeConfigDir(), "projects", "-elsewhere");
  mkdirSync(folder, { recursive: true });
  const text = lines.map((line) => JSON.stringify(line)).join("\n");
  writeFileSync(join(folder, "conversation.jsonl"), `${text}\n{"cut`);
  writeFileSync(
    join(claudeConfigDir(), ".credentials.json"),
    JSON.stringify({ claudeAiOauth: { subscriptionType: "Pro" } }),
  );
});
beforeEach(() => {
  cloud.requests.length = 0;
  vi.useFakeTimers({ toFake: ["Date"], now: NOW });
});
afterEach(() => void vi.useRealTimers());

function writeConfig(section: object): void {
  const connection = { workersUrl: cloud.url, apiToken: cloud.token, machineId: "machine-1" };
  writeFileSync(
    getConfigPath(),
    JSON.stringify({ ...defaultConfig(), cloud: { ...connection, ...section } }),
  );
}

function report(session: Partial<SessionRecord> | null, onBoard: Partial<Card> | null): Promise<void> {
  return reportSessionUsage(
    { get: async () => session && { ...record, ...session } },
    {
      slug: "shop",
      getCard: async () => {
        if (!onBoard) throw new Error("The board is away");
        return { ...card, ...onBoard };
      },
    },
    "card-1",
  );
}

const sent = () => cloud.requests.map(({ body }) => body);

describe("reportSessionUsage", () => {
  const measured = {
    taskId: "card-1",
    sessionId: "conversation",
    model: "opus",
    inputTokens: 15,
    outputTokens: 1,
    cacheReadTokens: 100,
    cacheCreationTokens: 7,
    costUsd: 0.75,
    endedAt: "2026-03-10T12:00:00.000Z",
    machineId: "machine-1",
    projectSlug: "shop",
    durationMs: 8_000,
    startedAt: record.startedAt,
    plan: "pro",
    activity: [
      {
        day: "2026-03-10",
        spans: [[Date.parse("2026-03-10T10:00:00Z"), Date.parse("2026-03-10T10:01:00Z")]],
      },
    ],
  };
  const { durationMs: _, ...withoutTime } = measured;

  it.each<[string, Partial<SessionRecord> | null, Partial<Card> | null, unknown[]]>([
    ["what the conversation used, each message once", {}, {}, [measured]],
    ["no time that the session did not put in", {}, { columnId: "backlog", totalTimeMs: 900 }, [withoutTime]],
    ["the conversation even when the board is away", {}, null, [withoutTime]],
    [
      "only the session of an agent that keeps no conversation",
      {},
      { agent: "cursor" },
      [
        {
          taskId: "card-1",
          sessionId: `cursor:card-1:${record.startedAt}`,
          model: null,
          measured: false,
          endedAt: measured.endedAt,
          machineId: "machine-1",
          projectSlug: "shop",
          durationMs: 8_000,
          startedAt: record.startedAt,
          plan: "pro",
        },
      ],
    ],
    ["nothing without the conversation", { claudeSessionId: "other" }, {}, []],
    ["nothing without a session", null, {}, []],
  ])("reports %s", async (_, session, onBoard, expected) => {
    await report(session, onBoard);
    expect(sent()).toEqual(expected);
  });

  it("sends nothing while the team cloud is off, and never throws", async () => {
    writeConfig({ enabled: false });
    await report({}, {});
    writeConfig({ enabled: true, workersUrl: "http://127.0.0.1:1" });
    const logged = vi.spyOn(console, "error").mockImplementation(() => undefined);
    await report({}, {});
    expect(logged.mock.calls.flat()).toEqual([
      expect.stringContaining("[usage-capture] failed for task card-1: "),
    ]);
    logged.mockRestore();
    writeConfig({ enabled: true });
    expect(sent()).toEqual([]);
  });
});

it("sends the activity of past sessions once, and only for valid ids", async () => {
  cloud.replace("GET /usage/sessions", { status: 500 });
  expect(await runActivityBackfill()).toBe("failed");
  cloud.replace("GET /usage/sessions", { json: { sessionIds: ["conversation", "../x", 7, "gone"] } });
  cloud.handle("POST /usage/activity", () => ({ json: {} }));
  expect(await runActivityBackfill()).toBe("done");
  expect(cloud.requestsTo("POST /usage/activity")).toMatchObject([{ body: { sessionId: "conversation" } }]);
  expect(await runActivityBackfill()).toBe("skipped");
});

it.each([
  [{ subscriptionType: "max", rateLimitTier: "default_claude_max_20x" }, "ultra"],
  [{ subscriptionType: "Pro" }, "pro"],
  [{ subscriptionType: "free" }, null],
  [undefined, null],
])("reads the plan of %j as %s", (claudeAiOauth, tier) => {
  expect(readSubscriptionTier(JSON.stringify({ claudeAiOauth }))).toBe(tier);
});
