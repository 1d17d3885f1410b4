/*
 * Checks a single setting and either returns nothing or throws a BAD_REQUEST whose text tells the
 * user what to enter instead. Some keys have checks of their own; for the others, the allowed
 * values come from the config schema, so a new enum there is covered without a change here. A key
 * without fixed choices passes unchecked.
 */
import { z } from "zod";
import { AGENT_IDS } from "../../common/agent-ids.js";
import { appConfigSchema } from "../../common/records/config.js";
import { isTaskLimit } from "../../common/records/task-limit.js";
import { assertPort } from "../lib/assert-port.js";
import { RpcError } from "../lib/rpc-error.js";
import { FIRST_COLUMN_IDS, hasRequiredColumns } from "./projects/first-columns.js";

/** Refuses a value that the program would ignore, and lists the allowed ones. */
export function assertSetting(key: string, value: unknown): void {
  if (key === "port") return void assertPort(value);
  if (key === "maxConcurrentTasks" && !isTaskLimit(value)) {
    const sentence = `The number of tasks at once can't be ${JSON.stringify(value)}. Choose a whole number from 1 on, for example:`;
    throw new RpcError("BAD_REQUEST", `${sentence} plenara config set maxConcurrentTasks 5`);
  }
  if (key === "defaultColumns" && !hasRequiredColumns(value)) {
    const sentence = `A new board needs columns with these ids: ${FIRST_COLUMN_IDS.join(", ")}. Each column has an id, a title, a position, "locked" and "gateType", for example:`;
    throw new RpcError("BAD_REQUEST", `${sentence} plenara config get defaultColumns`);
  }
  const choices = choicesOf(key);
  // Compares strictly, so a value of another type is refused and not converted.
  if (choices && !choices.some((choice) => choice === value)) {
    const sentence = `The setting "${key}" can't be ${JSON.stringify(value)}. Choose one of these: ${choices.join(", ")}.`;
    throw new RpcError("BAD_REQUEST", sentence);
  }
}

/** Returns the values that a setting can have. Null if it has no fixed choices. */
function choicesOf(key: string): readonly unknown[] | null {
  if (key === "defaultAgent") return AGENT_IDS;
  // A `Map` finds only the schema's own keys. Indexing the object with "constructor" would return
  // an inherited member.
  const schema = new Map<string, unknown>(Object.entries(appConfigSchema.shape)).get(key);
  const field = schema instanceof z.ZodOptional ? schema.unwrap() : schema;
  return field instanceof z.ZodEnum ? field.options : null;
}
