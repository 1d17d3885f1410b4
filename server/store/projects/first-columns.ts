import type { Column } from "../../../common/records/board.js";
import { defaultColumns } from "../../../common/records/columns.js";
import { readConfigForUpdate } from "../config.js";

/** Every card passes through these columns, so every board needs them. */
export const FIRST_COLUMN_IDS: readonly string[] = defaultColumns().map(({ id }) => id);

/**
 * Returns the columns of a new project: those from the settings if they include all required ones, otherwise the
 * defaults.
 */
export async function firstColumns(): Promise<Column[]> {
  const chosen: unknown = (await readConfigForUpdate()).defaultColumns;
  return hasRequiredColumns(chosen) ? chosen : defaultColumns();
}

export function hasRequiredColumns(columns: unknown): columns is Column[] {
  if (!Array.isArray(columns) || !columns.every(isColumn)) return false;
  return FIRST_COLUMN_IDS.every((id) => columns.some((column) => column.id === id));
}

/** Doesn't use zod, because agents' hooks load this file and zod would double their time. */
function isColumn(value: unknown): value is Column {
  const { id, title, locked, gateType, position }: Record<string, unknown> = Object(value);
  const isNamed = typeof id === "string" && typeof title === "string" && typeof position === "number";
  return isNamed && typeof locked === "boolean" && (gateType === null || gateType === "review");
}
