import type {
  AllowedFact,
  BlockedSource,
  BrainLogEntry,
  BrainLogEntryFilter,
  BrainLogEvent,
  BrainLogEventFilter,
  BrainLogRemoval,
  BrainLogRemovalResult,
  SimilarEntries,
} from "../../../common/records/brain-log.js";
import { addressPart } from "../../lib/plain-name.js";
import { type AnswerShape, anObject, anObjectOrNothing } from "../../store/cloud/answer-shapes.js";
import { askCloud, CLOUD_LONG_LIMIT_MS } from "../../store/cloud/ask-cloud.js";
import { isRefusal } from "../../store/cloud/cloud-error.js";
import type { CloudAccess } from "../../store/context.js";

/** The team cloud is too old to have this log. */
export class BrainTooOldError extends Error {
  override name = "BrainTooOldError";

  constructor(verb: "show" | "do") {
    super(`Your brain needs an update before it can ${verb} this.`);
  }
}

export interface EventPage {
  events: BrainLogEvent[];
  next: string | null;
}

type Query = Readonly<Record<string, string | number | undefined>>;

/**
 * Reads the log of the organization's brain, which says what happened to its entries. Admins can also remove, allow or
 * erase them.
 */
export class BrainLogClient {
  private readonly access: CloudAccess;

  constructor({ workersUrl, apiToken }: CloudAccess) {
    this.access = { workersUrl, apiToken };
  }

  entries(
    filter: BrainLogEntryFilter,
  ): Promise<{ entries: BrainLogEntry[]; total: number; next: string | null }> {
    return this.show("/entries", filter);
  }

  entry(id: string): Promise<{ entry: BrainLogEntry; events: BrainLogEvent[] }> {
    return this.show(`/entries/${addressPart(id, "entry id")}`);
  }

  events(filter: BrainLogEventFilter): Promise<EventPage> {
    return this.show("/events", filter);
  }

  /** Returns the ids of the refused facts that an admin has allowed since a time. */
  async allowedFacts(since: number): Promise<string[]> {
    const mark = "allowed:";
    const events = await allPages((after) => this.events({ action: "allowed", since, after }));
    return events.flatMap(({ id }) => (id.startsWith(mark) ? [id.slice(mark.length)] : []));
  }

  similar(id: string): Promise<SimilarEntries | null> {
    return this.act("GET", `/entries/${addressPart(id, "entry id")}/similar`);
  }

  remove(removal: BrainLogRemoval): Promise<BrainLogRemovalResult | null> {
    return this.act("POST", "/remove", removal);
  }

  allowEntry(id: string): Promise<{ status?: string } | null> {
    return this.act("POST", `/entries/${addressPart(id, "entry id")}/allow`);
  }

  allowEvent(id: string): Promise<AllowedFact | null> {
    return this.act("POST", `/events/${addressPart(id, "event id")}/allow`);
  }

  erase(id: string, confirm: "erase"): Promise<{ canReturn?: boolean } | null> {
    return this.act("POST", `/entries/${addressPart(id, "entry id")}/erase`, { confirm });
  }

  async sources(): Promise<BlockedSource[]> {
    return allPages(async (after) => {
      const path = `/sources${queryOf({ after })}`;
      const page = anObject<{ sources: BlockedSource[]; next: string | null }>();
      const { sources, next } = await this.ask("do", "GET", path, page);
      return { events: sources, next };
    });
  }

  unblockSource(client: string | null, key: string): Promise<unknown> {
    return this.act("DELETE", `/sources${queryOf({ client: client ?? "", key })}`);
  }

  private show<T extends object>(path: string, filter: Query = {}): Promise<T> {
    return this.ask("show", "GET", `${path}${queryOf(filter)}`, anObject<T>());
  }

  private act<T extends object>(method: string, path: string, body?: unknown): Promise<T | null> {
    return this.ask("do", method, path, anObjectOrNothing<T>(), body);
  }

  private async ask<T>(
    verb: "show" | "do",
    method: string,
    path: string,
    answer: AnswerShape<T>,
    json?: unknown,
  ): Promise<T> {
    const silenceMs = method === "GET" ? undefined : CLOUD_LONG_LIMIT_MS;
    try {
      return await askCloud(this.access, `/api/brain-log${path}`, answer, { method, json, silenceMs });
    } catch (error) {
      const isUnknownPath = isRefusal(error, 404) && (error.body === null || error.reason === "Not found");
      throw isUnknownPath ? new BrainTooOldError(verb) : error;
    }
  }
}

async function allPages<T>(
  read: (after: string | undefined) => Promise<{ events: T[]; next: string | null }>,
): Promise<T[]> {
  const all: T[] = [];
  let after: string | undefined;
  do {
    const { events, next } = await read(after);
    all.push(...events);
    after = next ?? undefined;
  } while (after);
  return all;
}

function queryOf(query: Query): string {
  const words = Object.entries(query).flatMap(([key, value]) =>
    value === undefined ? [] : [[key, String(value)]],
  );
  return words.length > 0 ? `?${new URLSearchParams(words)}` : "";
}
