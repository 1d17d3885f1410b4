import { z } from "zod";
import { outsideLine } from "../outside/words.js";

const line = z.string().transform(outsideLine).catch("");
const count = z.number().catch(0);

/** A live site that clients review, as the team cloud stores it. */
export const reviewSiteSchema = z.object({
  id: z.string().min(1),
  name: line,
  /** The secret part of the link for clients. */
  token: z.string().catch(""),
  /** 1 while the link works. */
  enabled: z
    .unknown()
    .optional()
    .transform((enabled) => (enabled === 1 ? 1 : 0)),
  target_host: line,
  project_slug: z.string().catch(""),
  start_url: z.string().catch(""),
  open_count: count,
  resolved_count: count,
});

export interface ReviewSite extends z.infer<typeof reviewSiteSchema> {
  /** The address where clients review the site. */
  link: string;
}
