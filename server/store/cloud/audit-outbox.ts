import { randomUUID } from "node:crypto";
import { type FileHandle, open, readFile } from "node:fs/promises";
import { dirname } from "node:path";
import { replaceFile } from "../../lib/atomic-write.js";
import { isMissing } from "../../lib/file-error.js";
import { STATE_FILE_LOCK, withFileLock } from "../../lib/file-lock.js";
import { KeyedQueue } from "../../lib/keyed-queue.js";
import { ensureDir } from "../json-file.js";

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
}

export type NewAuditEvent = Omit<AuditEvent, "id" | "occurredAt">;

/** "sent" also for a batch that no later attempt could send; "keep" for one to send again. */
export type AuditSender = (batch: AuditEvent[]) => Promise<"sent" | "keep">;

const BATCH_SIZE = 100;
const MOST_KEPT = 5_000;

/** Events on their way to the team cloud, one per line of a file that several processes write. */
export class AuditOutbox {
  readonly path: string;
  private readonly now: () => Date;
  private readonly flushes = new KeyedQueue();

  constructor(path: string, now: () => Date = () => new Date()) {
    this.path = path;
    this.now = now;
  }

  async record(event: NewAuditEvent): Promise<void> {
    const line = `${JSON.stringify({ id: randomUUID(), occurredAt: this.now().toISOString(), ...event })}\n`;
    await this.locked(async () => {
      const file = await open(this.path, "a+", 0o600);
      try {
        // A line that a killed process left unfinished must not take this one with it.
        await file.appendFile((await endsWithLine(file)) ? line : `\n${line}`);
      } finally {
        await file.close();
      }
    });
  }

  async read(): Promise<AuditEvent[]> {
    let text: string;
    try {
      text = await readFile(this.path, "utf8");
    } catch (error) {
      if (isMissing(error)) return [];
      throw error;
    }
    return text.split("\n").flatMap(parseLine);
  }

  /** Sends what waits, oldest first, and keeps what could not be sent. */
  flush(send: AuditSender): Promise<{ sent: number; kept: number }> {
    return this.flushes.run(this.path, async () => {
      const waiting = await this.read();
      const sent = new Set<string>();
      for (let start = 0; start < waiting.length; start += BATCH_SIZE) {
        const batch = waiting.slice(start, start + BATCH_SIZE);
        if ((await send(batch)) !== "sent") break;
        for (const { id } of batch) sent.add(id);
      }
      if (sent.size === 0 && waiting.length <= MOST_KEPT) return { sent: 0, kept: waiting.length };
      return { sent: sent.size, kept: await this.drop(sent) };
    });
  }

  /** Takes events out, and of the rest the oldest above the limit. Gives how many stay. */
  private async drop(ids: ReadonlySet<string>): Promise<number> {
    for (;;) {
      const kept = await this.locked(async (isOurs) => {
        const events = await this.read();
        const rest = events.filter(({ id }) => !ids.has(id)).slice(-MOST_KEPT);
        const text = rest.map((event) => `${JSON.stringify(event)}\n`).join("");
        return (await replaceFile(this.path, text, { mayRename: isOurs })) && rest.length;
      });
      if (typeof kept === "number") return kept;
    }
  }

  private async locked<T>(task: (isOurs: () => Promise<boolean>) => Promise<T>): Promise<T> {
    await ensureDir(dirname(this.path));
    return withFileLock(this.path, STATE_FILE_LOCK, (lock) => task(lock.isOurs));
  }
}

async function endsWithLine(file: FileHandle): Promise<boolean> {
  const { size } = await file.stat();
  if (size === 0) return true;
  const { buffer } = await file.read({ buffer: Buffer.alloc(1), position: size - 1 });
  return buffer.toString() === "\n";
}

function parseLine(line: string): AuditEvent[] {
  try {
    const event: AuditEvent | null = JSON.parse(line);
    return typeof event?.id === "string" ? [event] : [];
  } catch {
    return [];
  }
}
