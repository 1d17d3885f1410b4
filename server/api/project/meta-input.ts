/*
 * Builds the schema for changes to a project's settings, in which the removable ones also accept
 * null.
 */
import { z } from "zod";
import { projectSettings, removableProjectSettings } from "../../../common/records/project.js";

/** What a project's settings may change. Null removes a field. */
export const metaPatchSchema = z.object({ ...projectSettings, ...orNull(removableProjectSettings) });

function orNull<Shape extends z.ZodRawShape>(
  shape: Shape,
): { [Field in keyof Shape]: z.ZodNullable<Shape[Field]> };
/**
 * The overload above keeps each field's type, which `Object.fromEntries` loses.
 */
function orNull(shape: z.ZodRawShape): z.ZodRawShape {
  return Object.fromEntries(Object.entries(shape).map(([field, schema]) => [field, z.nullable(schema)]));
}
