/*
 * Defines which templates can be shared and read. The same schema checks a payload before it is
 * sent and again when a computer lists or uses it, so a limit that is tightened here also rejects
 * templates that are already shared. A payload with another `v` fails as a whole.
 */
import { z } from "zod";
import {
  focusColorSchema,
  focusEffortSchema,
  focusRuntimeSchema,
  MAX_CHECKLIST_ITEMS,
  MAX_NOTES,
  MAX_SAVED_PROMPTS,
} from "../../../common/records/focus-session.js";

/**
 * Also used for models, project slugs, MCP servers and saved prompts. An empty name or one of 201
 * characters makes the payload invalid.
 */
const name = z.string().min(1).max(200);
/**
 * Has no upper limit. A missing text becomes an empty one.
 */
const text = z.string().default("");
/**
 * Holds environment variables or headers. Only the values are limited in length.
 */
const texts = z.record(z.string(), z.string().max(1_000)).default({});

/** A template as it is sent to the team, without secrets and without paths on this computer. */
export const focusTemplatePayloadSchema = z.object({
  v: z.literal(1),
  color: focusColorSchema.optional(),
  runtime: focusRuntimeSchema,
  model: name,
  effort: focusEffortSchema.optional(),
  subagentModel: z
    .string()
    .max(100)
    .regex(/^[\w.:[\]-]+$/)
    .optional(),
  subagentModelForce: z.boolean().optional(),
  project: z.object({ slug: name, name: z.string().max(200) }).optional(),
  localLlm: z.object({ baseUrl: z.string().min(1).max(2_000), model: name }).optional(),
  mcpServers: z
    .array(
      z.object({
        name,
        transport: z.enum(["stdio", "http"]),
        command: z.string().max(1_000).optional(),
        args: z.array(z.string().max(1_000)).max(100).default([]),
        env: texts,
        url: z.string().max(2_000).optional(),
        headers: texts,
      }),
    )
    .max(50)
    .default([]),
  skills: z.array(z.string().max(200)).max(200).default([]),
  frontloadedContext: text,
  injections: z
    .array(z.object({ name, description: text, body: text }))
    .max(MAX_SAVED_PROMPTS)
    .default([]),
  notes: z
    .array(
      z.object({
        title: text,
        kind: z.enum(["text", "checklist"]).default("text"),
        text,
        items: z
          .array(z.object({ text: z.string().min(1) }))
          .max(MAX_CHECKLIST_ITEMS)
          .default([]),
      }),
    )
    .max(MAX_NOTES)
    .default([]),
  formatOnSave: z.boolean().default(true),
});
/**
 * This is the type after parsing, so fields with a default are always present. Whoever builds a
 * payload must fill them in.
 */
export type FocusTemplatePayload = z.infer<typeof focusTemplatePayloadSchema>;
