import { z } from "zod";

/** A prompt template that the whole organization shares. */
export const teamTemplateSchema = z.object({
  name: z.string(),
  prompt: z.string(),
  group: z.string().nullish(),
  options: z.record(z.string(), z.unknown()).nullish(),
  skills: z.array(z.string()).optional(),
});
