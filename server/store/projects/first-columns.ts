import { z } from "zod";
import { type Column, columnSchema } from "../../../common/records/board.js";
import { defaultColumns } from "../../../common/records/columns.js";
import { readConfigForUpdate } from "../config.js";

/** What a new project begins with: the columns of the settings, if those are among them that every card passes. */
export async function firstColumns(): Promise<Column[]> {
  const usual = defaultColumns();
  const { data = [] } = z.array(columnSchema).safeParse((await readConfigForUpdate()).defaultColumns);
  return usual.every(({ id }) => data.some((column) => column.id === id)) ? data : usual;
}
