import { isAbsolute, resolve, sep } from "node:path";
import { z } from "zod";
import type { ChipFile } from "../../../../common/cowork/chip-package.js";

const texts = z.array(z.string());
const flag = z.boolean().nullish();

/** A skill in the team's registry. Unknown fields are passed on to the page. */
export const capabilitySchema = z.looseObject({
  id: z.string(),
  label: z.string(),
  family: z.string().nullish(),
  description: z.string().nullish(),
  briefGuidance: z.string().nullish(),
  /** Absent if no version has been published. */
  version: z.number().nullish(),
  /** Null means the default tools. */
  tools: texts.nullish(),
  dependsOn: z.array(z.object({ id: z.string(), version: z.number() })).nullish(),
  inputs: z
    .array(
      z.looseObject({
        id: z.string(),
        label: z.string(),
        type: z.string(),
        options: texts.nullish(),
        required: flag,
      }),
    )
    .nullish(),
  result: z
    .looseObject({
      formats: texts,
      destinations: texts,
      sections: z.array(z.object({ title: z.string(), content: z.string() })).default([]),
      layout: z.string().nullish(),
    })
    .nullish(),
  groupId: z.string().nullish(),
  /** Null if every organization has the chip. */
  orgId: z.string().nullish(),
  /** The public repository that the skill comes from. */
  sourceRepo: z.string().nullish(),
  reviewVerdict: z.string().nullish(),
  sortOrder: z.number().nullish(),
  sampleSummary: z.string().nullish(),
  hasSkill: flag,
  enabled: flag,
  orgEnabled: flag,
  userEnabled: flag,
});

export type Capability = z.infer<typeof capabilitySchema>;

export const capabilityFileSchema: z.ZodType<ChipFile> = z.object({ path: z.string(), content: z.string() });

/** Checks whether `relPath` leads to something inside `root`, and not to `root` itself. */
export function isStrictlyInside(root: string, relPath: string): boolean {
  if (isAbsolute(relPath) || relPath.includes("\0")) return false;
  const top = resolve(root);
  return resolve(top, relPath).startsWith(top.endsWith(sep) ? top : top + sep);
}
