import { type Tool, ToolSchema } from "@modelcontextprotocol/sdk/types.js";
import { z } from "zod";

/** A tool that only calculates with its input. */
export interface MarketingTool extends Tool {
  /** Returns JSON. */
  answer(args: unknown): string;
}

interface Definition<Input extends z.ZodObject> {
  name: string;
  description: string;
  input: Input;
  /** Returns the result. If the input makes no sense, throws an error whose message is meant for the agent. */
  run(input: z.output<Input>): object;
}

export function marketingTool<Input extends z.ZodObject>({
  name,
  description,
  input,
  run,
}: Definition<Input>): MarketingTool {
  return {
    name,
    description,
    inputSchema: schemaOf(input),
    answer(args) {
      const checked = input.safeParse(args);
      if (checked.success) return JSON.stringify(run(checked.data));
      throw new Error(`Invalid input. ${checked.error.issues.map(describeIssue).join("; ")}`);
    },
  };
}

/**
 * Describes what the agent may send. A schema for the parsed input would forbid additional fields, which do no harm.
 */
function schemaOf(input: z.ZodObject): Tool["inputSchema"] {
  const { $schema, ...schema } = z.toJSONSchema(input, { io: "input" });
  return ToolSchema.shape.inputSchema.parse(schema);
}

function describeIssue({ path, message }: z.core.$ZodIssue): string {
  return `${path.join(".") || "input"}: ${message}`;
}

/** Returns the keys of a table as the choices of a field. */
export function keysOf<Key extends string>(table: Record<Key, unknown>) {
  const keys: Record<string, Key> = {};
  for (const key in table) keys[key] = key;
  return z.enum(keys);
}

export function areDistinct(values: readonly unknown[]): boolean {
  return new Set(values).size === values.length;
}
