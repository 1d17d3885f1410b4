/*
 * Checks a partial change to a session's setup at runtime and derives the matching static type
 * from the same schema. A field that is left out passes as absent, while only the fields marked
 * nullish also accept null.
 */
import { z } from "zod";

const name = z.string().min(1);
/**
 * A missing record becomes an empty object, so parsed servers always have `env` and `headers`.
 */
const texts = z.record(z.string(), z.string()).default({});

const localModelSchema = z.object({ baseUrl: name, model: name, apiKey: z.string().optional() });

/**
 * Unlike the patch around it, this object isn't strict: unknown keys of a server are dropped
 * instead of refusing the patch.
 */
const mcpServerSchema = z.object({
  name,
  transport: z.enum(["stdio", "http"]),
  command: z.string().optional(),
  args: z.array(z.string()).default([]),
  env: texts,
  url: z.string().optional(),
  headers: texts,
});

/** What of a session's setup may change. Null removes a field; a field that isn't listed refuses everything. */
export const focusSetupPatchSchema = z.strictObject({
  name: z.string().optional(),
  color: z.enum(["red", "blue", "green", "yellow", "purple", "orange", "pink", "cyan"]).nullish(),
  runtime: z.enum(["claude", "local"]).optional(),
  model: z.string().optional(),
  effort: z.enum(["low", "medium", "high", "xhigh", "max"]).nullish(),
  subagentModel: z
    .string()
    .max(100)
    .regex(/^[\w.:[\]-]+$/)
    .nullish(),
  subagentModelForce: z.boolean().nullish(),
  workingProjectDir: z.string().optional(),
  claudeWorkingBaseDir: z.string().nullish(),
  localLlm: localModelSchema.nullish(),
  mcpServers: z.array(mcpServerSchema).optional(),
  detectedMcp: z.array(z.string()).optional(),
  skills: z.array(z.string()).optional(),
  frontloadedContext: z.string().optional(),
  dangerouslySkipPermissions: z.boolean().optional(),
});
export type FocusSetupPatch = z.infer<typeof focusSetupPatchSchema>;
