/*
 * Builds a made-up team in memory and registers handlers on a cloud that answer from it. fillTeam
 * returns the same object that the handlers use, so a test can change the data and see the change
 * in a later answer. The memory handlers read the properties of that object at each request. The
 * usage handlers take the users and suggestions arrays once, when they are registered, and compute
 * the member figures at that moment.
 */
import type { BrainLogEntry, BrainLogEvent } from "../../common/records/brain-log.js";
import type { MemorySubmission } from "../../common/records/memory.js";
import type { AdminUser } from "../../common/records/usage.js";
import type { CloudReply } from "./cloud-http.js";
import type { TeamCloud } from "./team-cloud.js";

/** What a team has in its cloud after months of work. Tests may change any of it. */
export interface TeamData {
  entries: BrainLogEntry[];
  events: BrainLogEvent[];
  /**
   * Approving or rejecting assigns a new, shorter array, so read this property again afterwards.
   * An older reference still contains the decided submission.
   */
  pending: MemorySubmission[];
  /**
   * Change this array in place. A newly assigned one would reach GET /api/members, but not the
   * usage and admin handlers, which hold on to the first array.
   */
  users: AdminUser[];
  suggestions: Record<string, unknown>[];
  /** Carries out the next removal, but closes the connection, so that the caller doesn't get the response. */
  losesNextAnswer: boolean;
}

const names = ["Ada Lovelace-Königshofer", "Bo", "Çelik Öztürk", "Donaudampfschifffahrtsgesellschaft", "Eve"];
const titles = [
  "Invoices go out on the last working day of the month, never before the delivery note is signed",
  "https://example.com/a/very/long/address/without/any/blank/that/has/to/break/somewhere/in/the/middle",
  "Rechnungsversandbestätigungen gehen an die Buchhaltung",
  "VAT is rounded per line",
];
/**
 * Counts days back from a fixed day, so the data doesn't depend on the clock. Months start at
 * zero, so 11 is December. Fractions work: at(0.5) is noon on the day before.
 */
const at = (days: number) => new Date(Date.UTC(2026, 11, 30) - days * 86_400_000).toISOString();
/**
 * Wraps around, so index 5 of five names is the first name again. With an empty list the remainder
 * is NaN, which finds nothing, and the call throws. A null in the list is returned.
 */
const pick = <Value>(list: readonly Value[], index: number): Value => {
  const value = list[index % list.length];
  if (value === undefined) throw new Error("The list is empty.");
  return value;
};

/**
 * Derives the values from the index, so equal counts give equal data. Every seventh entry, from m0
 * on, has no project. Every eleventh, from m10 on, is blocked and has a removal record. Of the
 * default 120 entries, 110 are active, which takes three pages of 50.
 */
export function fillTeam(cloud: TeamCloud, { entries: count = 120, people = 12 } = {}): TeamData {
  const data: TeamData = {
    losesNextAnswer: false,
    entries: Array.from({ length: count }, (_, index) => ({
      id: `m${index}`,
      title: `${pick(titles, index)} (${index})`,
      body: "As agreed in the call.\nSee the notes.",
      type: pick(["fact", "decision", "gotcha"], index),
      project: index % 7 === 0 ? null : "shop",
      scope: index % 7 === 0 ? "org" : "project",
      status: index % 11 === 10 ? "blocked" : "active",
      addedBy: pick(["load", "session", "person"] as const, index),
      author: pick(names, index),
      ...{ createdAt: at(index), updatedAt: at(index / 2), pinned: index === 0, canModify: index % 13 !== 5 },
      sources:
        index % 3 === 0
          ? [
              {
                key: `gmail:${index}`,
                kind: "gmail",
                title: "Re: Angebot",
                date: "2026-11-02",
                url: "https://mail.example/1",
              },
            ]
          : [],
      ...(index % 11 === 10 && { removed: { by: "Ada", at: at(1), stopped: 2, reason: "Out of date" } }),
    })),
    events: Array.from({ length: 30 }, (_, index) => ({
      id: `e${index}`,
      action: pick(["added", "refused", "blocked", "edited", "moved", "replaced"] as const, index),
      title: pick(titles, index),
      text: "The old text.",
      detail: {
        reason: "not-about-client",
        fields: ["body"],
        from: "shop",
        to: "*org",
        sourceTitle: "Re: Angebot",
      },
      actor: { kind: pick(["load", "person", "session"] as const, index), name: pick(names, index) },
      ...{ at: at(index), backfilled: index > 25, memoryId: `m${index}`, matchId: null },
      ...{ sourceKey: "gmail:1", runId: "run-1", project: "shop" },
    })),
    pending: Array.from({ length: 12 }, (_, index) => ({
      ...{ id: `p${index}`, type: "fact", title: pick(titles, index), body: "Said in a chat.\nTwice." },
      ...{
        createdAt: Date.parse(at(index)),
        project: index % 3 ? "shop" : null,
        source: "claude",
        author: "Ada",
      },
    })),
    users: Array.from({ length: people }, (_, index) => ({
      tokenHash: `h${index}`,
      name: `${pick(names, index)} ${index}`,
      ...(index % 2 === 0 && { email: `person${index}@example.com` }),
      role: index === 0 ? "admin" : "member",
      ...{ lastSeenAt: index === 1 ? "" : at(index), createdAt: at(300) },
    })),
    suggestions: ["health", "workflow", "cost", "project"].map((category, index) => ({
      ...{ id: `s${index}`, category, severity: pick(["high", "medium", "low"], index), state: "new" },
      ...{
        title: pick(titles, index),
        body: "Seen three times this week.\nIt costs an hour each.",
        project_slug: "shop",
      },
    })),
  };
  handleBrain(cloud, data);
  handleUsage(cloud, data);
  return data;
}

function handleBrain(cloud: TeamCloud, data: TeamData): void {
  cloud.brains.brains.push({ slug: "client-acme", name: "Acme GmbH & Co. KG", projects: ["shop"] });
  cloud.handle("GET /api/whoami", () => ({
    json: {
      ...{ name: "Ada", isAdmin: true, departments: cloud.brains.departments },
      ...{ brand: cloud.brand.row, orgId: cloud.brand.orgId },
    },
  }));
  cloud.handle("GET /api/members", () => ({ json: data.users.map(({ name }) => ({ name })) }));
  const inUse = () => data.entries.filter(({ status }) => status === "active");
  cloud.handle("GET /api/memory/projects", () => ({
    json: {
      projects: [
        { kind: "client", slug: "client-acme", name: "Acme GmbH & Co. KG", active: 4, pinned: 0 },
        {
          kind: "project",
          slug: "shop",
          name: "Shop",
          active: inUse().length,
          pinned: 1,
          client_brain_slug: "client-acme",
        },
        {
          kind: "project",
          slug: "acme-blog",
          name: "Acme Blog",
          active: 7,
          pinned: 0,
          client_brain_slug: null,
        },
      ],
    },
  }));
  // This list has its own form of an entry: pinned is 1 or 0, and created_at in milliseconds takes
  // the place of the ISO text in createdAt.
  const memories = () =>
    inUse().map(({ createdAt, pinned, ...entry }) => ({
      ...{ ...entry, pinned: pinned ? 1 : 0, created_at: Date.parse(createdAt) },
    }));
  // Gives the same list for whichever project is in the path. The total is counted before the page
  // is cut: offset 100 with limit 50 gives the last 10 of 110 entries.
  cloud.handle("GET /api/projects/*/memory/list", ({ query }) => {
    const from = Number(query.offset ?? 0);
    const all = memories();
    return { json: { memories: all.slice(from, from + Number(query.limit ?? 50)), total: all.length } };
  });
  cloud.handle("GET /api/memory/pending", () => ({ json: { pending: data.pending } }));
  // Serves both decisions, since either one just takes the submission off the list. An unknown id
  // changes nothing and still gets ok.
  const decide = (_: unknown, id = ""): CloudReply => {
    data.pending = data.pending.filter((entry) => entry.id !== id);
    return { json: { ok: true } };
  };
  cloud.handle("POST /api/memory/*/approve", decide);
  cloud.handle("POST /api/memory/*/reject", decide);
  cloud.handle("GET /api/brain-log/entries", ({ query }) => {
    const { status = "active", q = "", after } = query;
    const all = data.entries.filter((entry) => entry.status === status && entry.title.includes(q));
    const from = Number(after ?? 0);
    // The cursor is the position of the next page as text. With 110 matches it is 50, then 100,
    // then null. With exactly 100 it is null after the second page, so no empty page follows.
    const next = from + 50 < all.length ? String(from + 50) : null;
    return { json: { entries: all.slice(from, from + 50), total: all.length, next } };
  });
  cloud.handle("GET /api/brain-log/entries/*", (_, id) => {
    const entry = data.entries.find((each) => each.id === id);
    if (!entry) return { status: 404, json: { error: "Entry not found." } };
    return { json: { entry, events: data.events.filter(({ memoryId }) => memoryId === id) } };
  });
  cloud.handle("GET /api/brain-log/entries/*/similar", () => ({ json: { similar: [], sourceCounts: {} } }));
  cloud.handle("GET /api/brain-log/events", () => ({ json: { events: data.events, next: null } }));
  cloud.handle("GET /api/brain-log/sources", () => ({ json: { sources: [], next: null } }));
  cloud.handle("POST /api/brain-log/remove", ({ body }) => {
    const { ids } = body as { ids: string[] };
    // Has to be worked out before the loop below changes the statuses that it checks. Unknown ids
    // and blocked entries are left out: of m1 and m10, just m1 is removed and m10 is reported as
    // failed.
    const removed = ids.filter((id) =>
      data.entries.some((entry) => entry.id === id && entry.status === "active"),
    );
    for (const entry of data.entries) if (removed.includes(entry.id)) entry.status = "blocked";
    // Comes after the change, so the removal holds although the caller gets no answer. If the
    // caller sends the same ids again, they are all reported as failed.
    if (data.losesNextAnswer) {
      data.losesNextAnswer = false;
      return { drop: true };
    }
    const failed = ids.filter((id) => !removed.includes(id)).map((id) => ({ id, error: "Entry not found." }));
    return { json: { removed, failed } };
  });
}

function handleUsage(cloud: TeamCloud, { users, suggestions }: TeamData): void {
  // Some numbers depend on each other: planSavingsUsd is costUsd minus planCostUsd, 812.5 - 400 =
  // 412.5, and netUsd below is valueUsd minus the same 400.
  const totals = {
    ...{ taskCount: 1_234, tokenCount: 8_700_000, cacheTokenCount: 91_000_000, costUsd: 812.5 },
    ...{
      cacheSavingsUsd: 3_200,
      activeUsers: users.length,
      durationMs: 9e8,
      planCostUsd: 400,
      planSavingsUsd: 412.5,
    },
  };
  const laborRoi = { valueUsd: 91_000, hours: 1_300, netUsd: 90_600 };
  // One row a day, the oldest first: index 0 is 29 days before the fixed day. The totals are
  // spread first to fill the fields that aren't set per day, so the rows don't add up to the
  // totals.
  const trend = Array.from({ length: 30 }, (_, index) => ({
    ...{
      ...totals,
      day: at(29 - index).slice(0, 10),
      taskCount: (index * 7) % 40,
      tokenCount: (index % 9) * 40_000,
    },
    ...{ costUsd: (index % 6) * 9, durationMs: (index % 5) * 7e6, activeUsers: index % 8 },
    ...{
      projects: ["shop", "blog"],
      sessionCount: index,
      narrative: index % 2 ? "Worked on the basket." : null,
    },
  }));
  // The hash is that of the user at the same index. Tokens triple from 9,000 up to 6,561,000 at
  // index 6 and start again at index 7. Member 2 has neither a plan nor a duration.
  const member = (index: number) => ({
    ...{ tokenHash: `h${index}`, name: users[index]?.name ?? "", plan: pick(["pro", "max", null], index) },
    ...{
      durationMs: index === 2 ? null : (index + 1) * 4e6,
      tokens: 9_000 * 3 ** (index % 7),
      cacheTokens: 5_000_000,
    },
    ...{ hoursIncludeCardTime: index === 3, value: 90 - index },
    ...{ lastActiveDay: at(index).slice(0, 10), sessions7d: index, sessions30d: index * 4 },
  });
  const members = users.map((_, index) => member(index));
  const mine = (hash: string) => ({ tokenHash: hash, plan: "max", totals, laborRoi, trend });
  cloud.handle("GET /usage/overview", () => ({ json: { totals, laborRoi, trend } }));
  cloud.handle("GET /usage/me", () => ({ json: mine("h0") }));
  cloud.handle("GET /usage/user/*", (_, hash = "") => ({ json: mine(hash) }));
  cloud.handle("GET /usage/engagement", () => ({
    json: { members, neverOnboarded: [{ tokenHash: "x", name: "Zoe" }] },
  }));
  cloud.handle("GET /usage/leaderboard", () => ({ json: { members } }));
  cloud.handle("GET /usage/hours-tokens", () => ({ json: { members } }));
  cloud.handle("GET /usage/card-time", () => ({ json: { cards: [] } }));
  cloud.handle("GET /usage/settings", () => ({
    json: { hoursPerTask: 2, hourlyRateUsd: 80, planCostPerSeatUsd: 100, planSeats: null },
  }));
  cloud.handle("GET /api/insights/spend", () => ({ json: { rows: [] } }));
  // Makes one event per user at each request, so added users get one too. The member has to match
  // the whole name: Bo 1 gives just a1.
  cloud.handle("GET /api/admin/audit", ({ query: { member: wanted } }) => {
    const events = users.map(({ name }, index) => ({
      ...{ id: `a${index}`, occurredAt: at(index), member: name, kind: pick(["push", "merge"], index) },
      ...{
        project: "shop",
        subject: pick(titles, index),
        detail: { branch: "main", ok: index !== 2, remote: "origin" },
      },
    }));
    return { json: { events: events.filter((event) => !wanted || event.member === wanted) } };
  });
  cloud.handle("GET /api/suggestions", () => ({
    json: { suggestions, lastRunAt: at(2), costHidden: false },
  }));
  cloud.handle("PATCH /api/suggestions/*", ({ body }, id) => {
    // Changes the suggestion itself, so the next list shows it. For an unknown id the body goes
    // into an object that is thrown away.
    Object.assign(suggestions.find((each) => each.id === id) ?? {}, body);
    return { json: { ok: true } };
  });
  cloud.handle("GET /admin/users", () => ({ json: users }));
  cloud.handle("POST /admin/users", ({ body }) => {
    const input = body as Partial<AdminUser>;
    const user: AdminUser = {
      ...{ tokenHash: "new", lastSeenAt: "", createdAt: at(0) },
      ...{ name: input.name ?? "", role: input.role ?? "member" },
    };
    users.push(user);
    return { json: { name: user.name, token: "secret-member-token" } };
  });
}
