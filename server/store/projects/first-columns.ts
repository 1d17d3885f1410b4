import type { Column } from "../../../common/records/board.js";
import { defaultColumns } from "../../../common/records/columns.js";
import { readConfigForUpdate } from "../config.js";

/** What a new project begins with: the columns of the settings, if those are among them that every card passes. */
export async function firstColumns(): Promise<Column[]> {
  const usual = defaultColumns();
  const chosen: unknown = (await readConfigForUpdate()).defaultColumns;
  const columns = Array.isArray(chosen) && chosen.every(isColumn) ? chosen : [];
  return usual.every(({ id }) => columns.some((column) => column.id === id)) ? columns : usual;
}

/** By hand, since the agents' hooks load this file, and a library of schemas would double their time. */
function isColumn(value: unknown): value is Column {
  const { id, title, locked, gateType, position }: Record<string, unknown> = Object(value);
  const isNamed = typeof id === "string" && typeof title === "string" && typeof position === "number";
  return isNamed && typeof locked === "boolean" && (gateType === null || gateType === "review");
}
