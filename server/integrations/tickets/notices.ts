/*
 * Keeps one JSON file per card and kind of notice, and merges a card's files into a single notice
 * when a project's notices are read. Paths come from the slug, the kind and the card id; if the
 * slug or the id is unusable, writing and removing do nothing and reading finds nothing. Status
 * notices lie directly in the project's notices folder, the other kinds in subfolders of it.
 */
import { mkdir, readdir, rm } from "node:fs/promises";
import { join } from "node:path";
import { isObject } from "../../../common/json.js";
import { errorCode, isMissing } from "../../lib/file-error.js";
import { readJsonFile, updateJsonFile } from "../../store/json-file.js";
import { getMarrowbyNoticesDir } from "../../store/paths.js";

/** A notice on a card: its ticket or its time couldn't follow the card, or a comment is waiting to be reviewed. */
export interface CardNotice {
  /** Empty if the failure came before the ticket was known. */
  issueKey: string;
  message: string;
  at: string;
}

export type NoticeKind = "status" | "time" | "comment";

const KINDS: readonly NoticeKind[] = ["status", "time", "comment"];

export interface TicketSyncNotice extends CardNotice {
  kind: NoticeKind | "both";
}

const ENDING = ".json";
/**
 * The lookahead refuses "." and "..", which the character class would let through. A slash fails
 * the class, so "../x" is refused while "a..b" passes.
 */
const USABLE_NAME = /^(?!\.\.?$)[A-Za-z0-9._-]+$/;

/** Returns the folder with a project's notices. Null if the slug could lead to another folder. */
function folderOf(slug: string, kind: NoticeKind): string | null {
  if (!USABLE_NAME.test(slug)) return null;
  return kind === "status" ? getMarrowbyNoticesDir(slug) : join(getMarrowbyNoticesDir(slug), kind);
}

function pathOf(slug: string, cardId: string, kind: NoticeKind): string | null {
  const folder = folderOf(slug, kind);
  return folder && USABLE_NAME.test(cardId) ? join(folder, `${cardId}${ENDING}`) : null;
}

/** Throws if the project was removed, because its folder must not be recreated. */
export async function writeNotice(
  slug: string,
  cardId: string,
  kind: NoticeKind,
  notice: CardNotice,
): Promise<void> {
  const path = pathOf(slug, cardId, kind);
  if (!path) return;
  // The parent has to come first, because makeFolder creates just one level. That is also why it
  // throws when the folder above is gone. For "status" both entries are the same folder, and the
  // second attempt ends in EEXIST.
  for (const folder of [folderOf(slug, "status"), folderOf(slug, kind)]) if (folder) await makeFolder(folder);
  await updateJsonFile<CardNotice>(path, () => notice, { createFolder: false });
}

async function makeFolder(folder: string): Promise<void> {
  await mkdir(folder, { mode: 0o700 }).catch((error: unknown) => {
    if (errorCode(error) !== "EEXIST") throw error;
  });
}

export async function removeNotice(
  slug: string,
  cardId: string,
  kinds: readonly NoticeKind[] = KINDS,
): Promise<void> {
  const paths = kinds.flatMap((kind) => pathOf(slug, cardId, kind) ?? []);
  // With `force`, a notice that doesn't exist is no error.
  await Promise.all(paths.map((path) => rm(path, { force: true })));
}

export async function hasNotice(slug: string, cardId: string, kind: NoticeKind): Promise<boolean> {
  const path = pathOf(slug, cardId, kind);
  return path !== null && (await readJsonFile(path)) !== null;
}

/** Returns the notices by card id. Notices about comments only count while `hasComment` finds the comment. */
export async function readNotices(
  slug: string,
  hasComment: (cardId: string) => Promise<boolean>,
): Promise<Record<string, TicketSyncNotice>> {
  const notices = new Map<string, TicketSyncNotice>();
  const folders = await Promise.all(KINDS.map((kind) => readFolder(slug, kind)));
  // The order of KINDS matters here: status comes before time, and comment last. Status "A" and
  // time "B" become "A B" with kind "both"; a comment "C" then makes it "A B C" and leaves the
  // kind. The issue key and the time are those of the notice merged last.
  for (const [at, kind] of KINDS.entries()) {
    for (const [cardId, notice] of folders[at] ?? []) {
      if (kind === "comment" && !(await hasComment(cardId))) continue;
      const other = notices.get(cardId);
      if (!other) notices.set(cardId, { ...notice, kind });
      else {
        const message = `${other.message} ${notice.message}`;
        notices.set(cardId, { ...notice, message, kind: kind === "time" ? "both" : other.kind });
      }
    }
  }
  return Object.fromEntries(notices);
}

async function readFolder(slug: string, kind: NoticeKind): Promise<[cardId: string, CardNotice][]> {
  const folder = folderOf(slug, kind);
  if (!folder) return [];
  const names = await readdir(folder).catch((error: unknown) => {
    if (isMissing(error)) return [];
    throw error;
  });
  // Also drops the subfolders of the other kinds, which readdir lists among the status notices.
  const files = names.filter((name) => name.endsWith(ENDING)).sort();
  const found = await Promise.all(
    files.map(async (name): Promise<[string, CardNotice][]> => {
      const value = await readJsonFile<unknown>(join(folder, name));
      // A file without a text message is left out, so one damaged notice doesn't hide the rest.
      if (!isObject(value) || typeof value.message !== "string") return [];
      const { issueKey, message, at } = value;
      const text = (given: unknown) => (typeof given === "string" ? given : "");
      return [[name.slice(0, -ENDING.length), { issueKey: text(issueKey), message, at: text(at) }]];
    }),
  );
  return found.flat();
}
