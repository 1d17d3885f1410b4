import { DraftKind } from "../../kit/forms/drafts.js";
import { fieldsOf, type MailRow, type MailRowFields } from "./mail-rows.js";

/** What the user has changed about the cards that mails will become, by board and mail. */
const drafts = new DraftKind<MailRowFields>("mail-import");

const entryOf = (slug: string, { email }: MailRow) => drafts.entryOf(`${slug} ${email.messageId}`);

/** Returns the row with the changes that the user has made earlier. */
export function keptRow(slug: string, row: MailRow): MailRow {
  const entry = entryOf(slug, row);
  entry.follow(fieldsOf(row));
  return { ...row, ...entry.edits.typed };
}

export function keepRow(slug: string, row: MailRow): void {
  entryOf(slug, row).change(fieldsOf(row));
}

export function isRowChanged(slug: string, row: MailRow): boolean {
  return entryOf(slug, row).isUnsaved;
}

/**
 * Discards the changes, because the card was created or the user gave them up. Returns the row as it was before them.
 */
export function dropRow(slug: string, row: MailRow): MailRow {
  const entry = entryOf(slug, row);
  const { began } = entry.edits;
  entry.discard();
  return { ...row, ...began };
}
