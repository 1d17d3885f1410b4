import { z } from "zod";
import type { BrainLoadKind } from "../../../../common/records/brain-load.js";

const text = z.string().min(1);

const candidateSchema = z
  .object({
    kind: z.enum(["decision", "requirement", "action", "preference", "fact"]),
    status: z.enum(["aligned", "open"]).optional(),
    owner: z.string().optional(),
    title: text,
    statement: text,
    date: z.string().regex(/^\d{4}-\d{2}-\d{2}$/),
    speakers: z.array(z.object({ name: z.string(), email: z.string().optional() })),
    evidence: text,
    confidence: z.number().min(0).max(1),
  })
  .superRefine(({ kind, status }, check) => {
    const problem = (message: string) => check.addIssue({ code: "custom", message, path: ["status"] });
    if (kind === "decision" && status === undefined) problem("a decision needs a status");
    if (kind !== "decision" && status !== undefined) problem("only a decision has a status");
  });

/** A fact that the agent found, before it is checked. */
export type Candidate = z.infer<typeof candidateSchema>;

export const extractionSchema = z.object({ candidates: z.array(candidateSchema) });

export const verdictSchema = z.object({
  results: z.array(
    z.object({
      index: z.number().int(),
      supported: z.boolean(),
      aboutClient: z.boolean(),
      speakerCorrect: z.boolean(),
      reason: z.string(),
    }),
  ),
});

export const profileSchema = z.object({ profile: text });

/** Where an entry comes from. */
export interface SourceReference {
  kind: BrainLoadKind;
  key: string;
  url: string;
  title: string;
  date: string;
}

export interface Entry extends Candidate {
  sources: SourceReference[];
}

/** A candidate that failed the check. Its title and text are only included if it is about the client. */
export interface Refusal {
  source: SourceReference;
  reason: string;
  /** The position among the refused candidates of one item. */
  index: number;
  title?: string;
  text?: string;
}
