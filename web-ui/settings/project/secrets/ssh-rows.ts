/*
 * Converts SSH targets between their saved form and the all-text form that inputs need. Incomplete
 * rows are dropped on the way back, and trimming and port defaults are applied there, so two rows
 * that differ just in outer spaces give equal entries.
 */
import type { RpcInputs } from "../../../kit/rpc.js";

export type SshEntry = RpcInputs["secrets"]["updateSsh"]["entries"][number];

/** An SSH target as the user types it. */
export interface SshRow {
  alias: string;
  host: string;
  user: string;
  port: string;
  identityFile: string;
  description: string;
}

const DEFAULT_PORT = 22;
const HIGHEST_PORT = 65_535;

export const emptySshRow: SshRow = {
  alias: "",
  host: "",
  user: "",
  port: String(DEFAULT_PORT),
  identityFile: "",
  description: "",
};

/**
 * Fills in the optional fields, because every field of a row must be a string.
 */
export function sshRowOf({ port = DEFAULT_PORT, description = "", ...entry }: SshEntry): SshRow {
  return { ...entry, port: String(port), description };
}

/** Returns the target as it is saved. Null if the row is incomplete, because such rows aren't saved. */
export function sshEntryOf(row: SshRow): SshEntry | null {
  const alias = row.alias.trim();
  const host = row.host.trim();
  const user = row.user.trim();
  const identityFile = row.identityFile.trim();
  const description = row.description.trim();
  if (!alias || !host || !user || !identityFile) return null;
  return { alias, host, user, port: portOf(row.port), identityFile, ...(description && { description }) };
}

export function sshEntriesOf(rows: readonly SshRow[]): SshEntry[] {
  return rows.map(sshEntryOf).filter((entry) => entry !== null);
}

export function portOf(text: string): number {
  // Anything but a whole number from 1 to 65535 becomes 22: "2222" gives 2222, while "" (which
  // Number reads as 0), "70000" and "8.5" give 22.
  const port = Number(text);
  return Number.isInteger(port) && port >= 1 && port <= HIGHEST_PORT ? port : DEFAULT_PORT;
}
