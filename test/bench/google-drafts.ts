import type { MailHeader, MailPart } from "../../server/agents/google-services.js";

export interface DraftIds {
  /** Changes with each edit. */
  messageId: string;
  threadId: string;
}

/** The drafts of a mailbox by id. Each is the decoded text of the message that was sent here. */
export class Drafts extends Map<string, string> {
  private readonly places = new Map<string, DraftIds>();
  private versions = 0;

  create(raw: string, threadId: string | undefined): string {
    const id = `draft-${this.size + 1}`;
    this.places.set(id, { messageId: "", threadId: threadId ?? `thread-of-${id}` });
    this.edit(id, raw);
    return id;
  }

  /** Changes a draft, as the program or a user in Gmail does. */
  edit(id: string, raw: string): void {
    this.set(id, raw);
    this.versions += 1;
    this.placeOf(id).messageId = `draft-message-${this.versions}`;
  }

  placeOf(id: string): DraftIds {
    const ids = this.places.get(id);
    if (!ids) throw new Error(`There is no draft ${id}.`);
    return ids;
  }

  /** Returns the drafts as messages of their threads. */
  messages(threadId?: string) {
    return [...this.entries()].flatMap(([id, raw]) => {
      const ids = this.placeOf(id);
      if (threadId !== undefined && ids.threadId !== threadId) return [];
      const payload = partOf(raw);
      return [{ id: ids.messageId, threadId: ids.threadId, labelIds: ["DRAFT"], snippet: "", payload }];
    });
  }
}

/** Splits a mail into parts, as Gmail does. */
export function partOf(raw: string): MailPart {
  const end = raw.indexOf("\r\n\r\n");
  const headers = raw
    .slice(0, end)
    .split(/\r\n(?![ \t])/)
    .map((line): MailHeader => {
      const [, name = "", value = ""] = /^([^:]+):\s*(.*)$/s.exec(line) ?? [];
      return { name, value };
    });
  const header = (name: string) => headers.find((each) => each.name.toLowerCase() === name)?.value ?? "";
  const type = header("content-type");
  const mimeType = type.split(";")[0]?.trim() || "text/plain";
  const text = raw.slice(end + 4);
  const boundary = /boundary="([^"]+)"/.exec(type)?.[1];
  if (boundary) {
    const parts = text.split(`--${boundary}`).slice(1, -1);
    return { mimeType, headers, parts: parts.map((part) => partOf(part.replace(/^\r\n/, ""))) };
  }
  const isBase64 = header("content-transfer-encoding") === "base64";
  const data = Buffer.from(text, isBase64 ? "base64" : "utf8").toString("base64url");
  return { mimeType, filename: /name="([^"]*)"/.exec(type)?.[1] ?? "", headers, body: { data } };
}
