import { DraftKind } from "../../kit/forms/drafts.js";
import { fieldsOf, type MailRow, type MailRowFields } from "./mail-rows.js";

/** What somebody has changed of the cards that mails may become, by board and mail. */
const drafts = new DraftKind<MailRowFields>("mail-import");

const entryOf = (slug: string, { email }: MailRow) => drafts.entryOf(`${slug} ${email.messageId}`);

/** A row as it was left. */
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

/** Once its card is there, or when the user gives the changes up: then it is what it began as. */
export function dropRow(slug: string, row: MailRow): MailRow {
  const entry = entryOf(slug, row);
  const { began } = entry.edits;
  entry.discard();
  return { ...row, ...began };
}
