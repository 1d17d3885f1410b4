import type { RpcInputs, RpcOutputs } from "../../../kit/rpc.js";

type StoredAccount = NonNullable<RpcOutputs["secrets"]["get"]["testAccounts"]>[number];
type AccountEntry = RpcInputs["secrets"]["updateTestAccounts"]["entries"][number];

/** A test account as the user types it. */
export interface AccountRow {
  label: string;
  url: string;
  username: string;
  /** A new password. Empty to keep the stored one, which is never sent to the page. */
  password: string;
  notes: string;
  /** The label that the stored password belongs to. Null for a new account. */
  storedLabel: string | null;
}

export const emptyAccountRow: AccountRow = {
  label: "",
  url: "",
  username: "",
  password: "",
  notes: "",
  storedLabel: null,
};

export function accountRowOf({ label, url, username, notes = "" }: StoredAccount): AccountRow {
  return { label, url, username, password: "", notes, storedLabel: label };
}

/**
 * Whether an account has a new label. Its password is stored under the old label, so the user has to enter it again.
 */
export function isRenamed({ label, storedLabel }: AccountRow): boolean {
  return storedLabel !== null && label.trim() !== storedLabel;
}

/** Returns the first problem that prevents the accounts from being saved. Null if there is none. */
export function accountFault(rows: readonly AccountRow[]): string | null {
  for (const [index, row] of rows.entries()) {
    const name = `Row ${index + 1}`;
    if (!row.label.trim() || !row.url.trim() || !row.username.trim()) {
      return `${name} needs a label, URL and username.`;
    }
    if (!URL.canParse(row.url.trim())) {
      return `${name} needs a full URL, for example https://app.example.com/login.`;
    }
    if (isRenamed(row) && !row.password) return `${name} was renamed. Enter its password again.`;
  }
  return null;
}

export function accountEntryOf({ label, url, username, password, notes }: AccountRow): AccountEntry {
  return {
    label: label.trim(),
    url: url.trim(),
    username: username.trim(),
    ...(password && { password }),
    ...(notes.trim() && { notes: notes.trim() }),
  };
}
