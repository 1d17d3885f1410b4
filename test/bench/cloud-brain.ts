/*
 * Imitates the cloud's API for client brains: it stores runs that load a client's sources, the
 * entries they produce, and the team's memory. A run starts by taking a lock on its client, keeps
 * it with heartbeats, and gives it up when it finishes. In between, the client asks `items/check`
 * which sources it can leave out, and sends the results to `ingest`, which records those sources
 * as read. The handlers work directly on the `CloudBrains` object that the test holds, so changes
 * are visible in both directions.
 */
import type { CloudHandler, CloudReply, CloudRequest, Route } from "./cloud-http.js";

type Body = Record<string, unknown>;

export interface CloudLoadRun {
  id: string;
  clientSlug: string;
  trigger: unknown;
  groupId: string | null;
  groupName: null;
  runnerName: string;
  startedAt: string;
  /**
   * The routes set the first three of these. A run is only "undone" if a test says so.
   */
  status: "running" | "done" | "failed" | "undone";
  counts: unknown;
  /** Milliseconds since the epoch. */
  heardAt: number;
  /**
   * The token of the request that started the run. Replies don't contain it: `shown` turns it into
   * `mine`.
   */
  token: string | undefined;
}

/** What the cloud stores about client brains. Tests may read and change all of it. */
export interface CloudBrains {
  /** False for an organization without client brains. */
  isOn: boolean;
  /**
   * `projects` has the slugs of the linked projects.
   */
  brains: { slug: string; name: string; projects: string[] }[];
  runs: CloudLoadRun[];
  /** If a lock gets no heartbeat for this long, another run may take it. */
  lockMs: number;
  /** Which version of each source was read, by "<client> <source key>". */
  read: Map<string, { version: string; runId: string }>;
  /**
   * Source keys without a client, so a blocked source is blocked for all clients.
   */
  blocked: Set<string>;
  /**
   * `ingest` adds a title only once per client.
   */
  entries: (Body & { client: string; title: string })[];
  refused: Body[];
  profiles: Map<string, string>;
  /**
   * The lines as they were sent, plus the id of their run.
   */
  backfilled: Body[];
  /** The team's memory, by project or client brain. */
  memories: Map<string, Body[]>;
  departments: { id: string; name: string }[];
}

export function newCloudBrains(): CloudBrains {
  return {
    isOn: true,
    brains: [],
    runs: [],
    lockMs: 180_000,
    read: new Map(),
    blocked: new Set(),
    entries: [],
    refused: [],
    profiles: new Map(),
    backfilled: [],
    memories: new Map(),
    departments: [],
  };
}

const done: CloudReply = { json: { ok: true } };
const notFound: CloudReply = { status: 404, json: { error: "Not found" } };

/**
 * Returns a shallow copy, or an empty object for anything that isn't an object. Handlers can
 * therefore destructure a missing body, and changes to the copy's own fields don't reach the
 * request.
 */
function recordOf(body: unknown): Body {
  return typeof body === "object" && body !== null ? { ...body } : {};
}

/**
 * A missing list counts as empty, and an item that isn't an object becomes an empty record.
 */
function listOf(value: unknown): Body[] {
  return Array.isArray(value) ? value.map(recordOf) : [];
}

/** Returns the routes for client brains, their runs and the team's memory. */
export function brainRoutes(cloud: CloudBrains): [Route, CloudHandler][] {
  // Finds the run for a handler by client and id. Both must match, so a run can't be reached
  // through another client's path.
  const run = (change: (run: CloudLoadRun, request: CloudRequest) => CloudReply): CloudHandler => {
    return (request, client, id) => {
      const found = cloud.runs.find((each) => each.clientSlug === client && each.id === id);
      return found ? change(found, request) : { status: 404, json: { error: "Run not found" } };
    };
  };
  // Removes what only the cloud knows, and tells whether the asker started the run. Two requests
  // without a token count as the same person.
  const shown = ({ token, heardAt: _, ...more }: CloudLoadRun, request: CloudRequest) => ({
    ...more,
    mine: token === request.token,
  });
  const load = "/api/projects/*/brain-load" as const;

  return [
    ["GET /api/whoami", () => ({ json: { name: "Ana", departments: cloud.departments } })],
    ["GET /api/client-brains", () => (cloud.isOn ? { json: { brains: cloud.brains } } : notFound)],
    [
      "POST /api/client-brains",
      ({ body }) => {
        const name = String(recordOf(body).name);
        // Each group of other characters becomes one hyphen: "Bakery & Sons" gives
        // `client-bakery-sons`.
        const slug = `client-${name.toLowerCase().replace(/\W+/g, "-")}`;
        cloud.brains.push({ slug, name, projects: [] });
        return { json: { slug } };
      },
    ],
    [
      "PUT /api/client-brains/*/projects",
      ({ body }, slug) => {
        const brain = cloud.brains.find((each) => each.slug === slug);
        const { projects } = recordOf(body);
        // Checks both before changing anything, so a refused request leaves the links as they
        // were.
        if (!brain || !Array.isArray(projects)) return notFound;
        brain.projects = projects.map(String);
        // The real cloud's response has no body either.
        return { status: 204 };
      },
    ],
    [
      `GET ${load}/runs`,
      (request, client) => {
        const runs = cloud.runs.filter(({ clientSlug }) => clientSlug === client);
        return { json: { runs: runs.map((each) => shown(each, request)) } };
      },
    ],
    [
      `POST ${load}/runs`,
      (request, client = "") => {
        // A run holds the lock while it is running and was heard from recently. With the default
        // of 180,000 ms, a run whose last heartbeat was 200 seconds ago no longer blocks a new
        // one, although its status is still "running".
        const holder = cloud.runs.find(
          ({ clientSlug, status, heardAt }) =>
            clientSlug === client && status === "running" && Date.now() - heardAt < cloud.lockMs,
        );
        if (holder) return { status: 409, json: { error: "Locked", holder: holder.runnerName } };
        const { trigger, saveTo } = recordOf(request.body);
        // The number in the id counts the runs of all clients, so ids stay unique as long as no
        // run is removed from the list.
        const started: CloudLoadRun = {
          id: `run-${cloud.runs.length + 1}`,
          clientSlug: client,
          trigger,
          groupId: typeof saveTo === "string" ? saveTo : null,
          groupName: null,
          runnerName: "Ana",
          startedAt: new Date().toISOString(),
          status: "running",
          counts: null,
          heardAt: Date.now(),
          token: request.token,
        };
        // There is no `await` between the search for a holder and this line, so two requests at
        // the same time can't both get the lock.
        cloud.runs.push(started);
        return { json: { run: shown(started, request) } };
      },
    ],
    [
      `POST ${load}/runs/*/heartbeat`,
      run((each) => {
        // This is the time that the lock check compares with `lockMs`.
        each.heardAt = Date.now();
        return done;
      }),
    ],
    [
      `POST ${load}/runs/*/finish`,
      run((each, { body }) => {
        // The first result stands: a second finish changes neither the status nor the counts.
        if (each.status !== "running") return { status: 409, json: { error: "The run has ended." } };
        const { status, counts } = recordOf(body);
        // Everything except "done" counts as a failure, including a missing status.
        each.status = status === "done" ? "done" : "failed";
        each.counts = counts;
        return { status: 204 };
      }),
    ],
    [`GET ${load}/runs/*/events`, run(() => ({ json: { events: [], next: null } }))],
    [
      `POST ${load}/runs/*/backfill`,
      run((each, { body }) => {
        // The run's id comes last, so it replaces a `runId` in the line.
        cloud.backfilled.push(...listOf(recordOf(body).lines).map((line) => ({ ...line, runId: each.id })));
        return done;
      }),
    ],
    [
      `POST ${load}/runs/*/reload`,
      run((each, request) => {
        const cleared: string[] = [];
        // Forgets the sources that this run has read, so the next check no longer reports them as
        // done. Deleting from a map during its own loop is allowed.
        for (const [key, { runId }] of cloud.read) {
          // The client ends at the first space. The rest is joined again below, so a source key
          // may contain spaces.
          const [client = "", ...source] = key.split(" ");
          if (client !== each.clientSlug || runId !== each.id) continue;
          cloud.read.delete(key);
          cleared.push(source.join(" "));
        }
        return { json: { cleared, run: shown(each, request) } };
      }),
    ],
    [
      `POST ${load}/items/check`,
      ({ body }, client) => {
        const items = listOf(recordOf(body).items);
        // Returns the source keys of the items that fit. The two lists are independent, so a
        // source can be both done and blocked.
        const keys = (fits: (key: string, version: unknown) => boolean) =>
          items.flatMap(({ sourceKey, version }) =>
            fits(String(sourceKey), version) ? [String(sourceKey)] : [],
          );
        // A source is done only if this client read the same version. `ingest` stores versions as
        // text and the comparison is strict, so the version has to be sent as text to match.
        return {
          json: {
            done: keys((key, version) => cloud.read.get(`${client} ${key}`)?.version === version),
            blocked: keys((key) => cloud.blocked.has(key)),
          },
        };
      },
    ],
    [
      `GET ${load}/profile`,
      (_, client = "") => {
        const body = cloud.profiles.get(client);
        // A null id distinguishes a profile that was never written from one with an empty text.
        const id = body === undefined ? null : "profile";
        return { json: { id, body: body ?? "", signals: { used: [], undone: [] } } };
      },
    ],
    [
      `PUT ${load}/profile`,
      ({ body }, client = "") => {
        cloud.profiles.set(client, String(recordOf(body).body));
        return done;
      },
    ],
    [
      `POST ${load}/ingest`,
      ({ body }, client = "") => {
        const { runId, items, entries, refused } = recordOf(body);
        cloud.refused.push(...listOf(refused));
        const results = listOf(entries).map((entry, index) => {
          const title = String(entry.title);
          // Looks at the stored entries anew for each item. If a request has the same title twice,
          // the first one is added and the second one is a "NOOP".
          const isKnown = cloud.entries.some((known) => known.client === client && known.title === title);
          if (!isKnown) cloud.entries.push({ ...entry, client, title });
          return { index, action: isKnown ? "NOOP" : "ADD" };
        });
        // Sources count as read even if none of their entries were new. A later version replaces
        // the earlier one.
        for (const { sourceKey, version } of listOf(items)) {
          cloud.read.set(`${client} ${sourceKey}`, { version: String(version), runId: String(runId) });
        }
        return { json: { results } };
      },
    ],
    [
      "GET /api/memory/projects",
      () => {
        const row = (slug: string, name: string, kind: string, linked: string | null) => {
          const entries = cloud.memories.get(slug) ?? [];
          // Only the number 1 counts as pinned, not `true`.
          const pinned = entries.filter((entry) => entry.pinned === 1).length;
          return { slug, name, kind, active: entries.length, pinned, client_brain_slug: linked };
        };
        // Memories of a client brain are stored in the same map as those of projects. Leaving them
        // out of `projects` keeps a brain from being listed twice, and a brain without memories
        // still gets its row.
        const clients = new Set(cloud.brains.map(({ slug }) => slug));
        const projects = [...cloud.memories.keys()].filter((slug) => !clients.has(slug));
        const linkOf = (slug: string) =>
          cloud.brains.find((brain) => brain.projects.includes(slug))?.slug ?? null;
        return {
          json: {
            projects: [
              ...projects.map((slug) => row(slug, slug, "project", linkOf(slug))),
              ...cloud.brains.map(({ slug, name }) => row(slug, name, "client", null)),
            ],
          },
        };
      },
    ],
    [
      "PUT /api/projects/*/client-brain",
      ({ body }, project = "") => {
        const { brain } = recordOf(body);
        // Unlinks the project everywhere first, so it ends up in one brain at most. If the body
        // names no known brain, the project stays unlinked.
        for (const each of cloud.brains) each.projects = each.projects.filter((slug) => slug !== project);
        cloud.brains.find(({ slug }) => slug === brain)?.projects.push(project);
        return done;
      },
    ],
    [
      "GET /api/projects/*/memory/knowledge",
      (_, slug = "") => ({
        json: { memories: cloud.memories.get(slug) ?? [] },
      }),
    ],
    [
      "GET /api/projects/*/memory/list",
      ({ query }, slug = "") => {
        const all = cloud.memories.get(slug) ?? [];
        const offset = Number(query.offset ?? 0);
        // With an offset of 20 and a limit of 10, returns items 20 to 29. `total` counts the whole
        // list, so the client can tell whether more follow. The request must have a limit: without
        // one, the end isn't a number and the page is empty.
        return { json: { memories: all.slice(offset, offset + Number(query.limit)), total: all.length } };
      },
    ],
    [
      "POST /api/memory/*/move",
      ({ body }, id) => {
        const to = String(recordOf(body).to);
        for (const [slug, entries] of cloud.memories) {
          const entry = entries.find((each) => each.id === id);
          if (!entry) continue;
          // The entry leaves its old list before the new one is read. If both are the same
          // project, it moves to the end instead of appearing twice.
          cloud.memories.set(
            slug,
            entries.filter((each) => each !== entry),
          );
          cloud.memories.set(to, [...(cloud.memories.get(to) ?? []), entry]);
          // Has to leave the loop here, because the loop would also visit a list that was just
          // added under `to`, and find the entry again.
          return done;
        }
        return { status: 404, json: { error: "Memory not found" } };
      },
    ],
  ];
}
