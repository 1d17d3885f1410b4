import { randomUUID } from "node:crypto";
import { isObject } from "../../../common/json.js";
import { replaceFile } from "../../lib/atomic-write.js";
import { KeyedQueue } from "../../lib/keyed-queue.js";
import { appendJsonLines, readJsonLines, withJsonLinesLock } from "../json-lines.js";

/** Something that an organization's admins may want to review. */
export interface AuditEvent {
  id: string;
  /** ISO 8601. */
  occurredAt: string;
  kind: string;
  /** A project's slug, or a folder's name. */
  project: string;
  subject: string;
  detail: Record<string, unknown>;
  /** The address of the team cloud in use at that time. Another organization's admins must not get the event. */
  cloud?: string;
}

export type NewAuditEvent = Omit<AuditEvent, "id" | "occurredAt">;

/** "sent": the cloud has the batch, or will never accept it. "keep": send it again later. */
export type AuditSender = (batch: AuditEvent[]) => Promise<"sent" | "keep">;

const BATCH_SIZE = 100;
const MOST_KEPT = 5_000;

/** Events that wait to be sent to the team cloud, one per line of a file that several processes write to. */
export class AuditOutbox {
  readonly path: string;
  private readonly now: () => Date;
  private readonly flushes = new KeyedQueue();

  constructor(path: string, now: () => Date = () => new Date()) {
    this.path = path;
    this.now = now;
  }

  async record(event: NewAuditEvent): Promise<void> {
    await appendJsonLines(this.path, [{ id: randomUUID(), occurredAt: this.now().toISOString(), ...event }]);
  }

  async read(): Promise<AuditEvent[]> {
    const events: AuditEvent[] = [];
    await readJsonLines(this.path, ({ value }) => {
      if (isAuditEvent(value)) events.push(value);
    });
    return events;
  }

  /** Sends the events for this team cloud, oldest first, and keeps those that couldn't be sent. */
  flush(send: AuditSender, cloud?: string): Promise<{ sent: number; kept: number }> {
    return this.flushes.run(this.path, async () => {
      const all = await this.read();
      const waiting = all.filter((event) => !cloud || !event.cloud || event.cloud === cloud);
      const sent = new Set<string>();
      for (let start = 0; start < waiting.length; start += BATCH_SIZE) {
        const batch = waiting.slice(start, start + BATCH_SIZE);
        if ((await send(batch)) !== "sent") break;
        for (const { id } of batch) sent.add(id);
      }
      if (sent.size === 0 && all.length <= MOST_KEPT) return { sent: 0, kept: all.length };
      return { sent: sent.size, kept: await this.drop(sent) };
    });
  }

  /** Removes the events with these ids, and the oldest others above the limit. Returns how many are left. */
  private async drop(ids: ReadonlySet<string>): Promise<number> {
    for (;;) {
      const kept = await withJsonLinesLock(this.path, async ({ isOurs }) => {
        const events = await this.read();
        const rest = events.filter(({ id }) => !ids.has(id)).slice(-MOST_KEPT);
        const text = rest.map((event) => `${JSON.stringify(event)}\n`).join("");
        return (await replaceFile(this.path, text, { mayRename: isOurs })) && rest.length;
      });
      if (typeof kept === "number") return kept;
    }
  }
}

function isAuditEvent(value: unknown): value is AuditEvent {
  return isObject(value) && typeof value.id === "string";
}
