import { z } from "zod";

/** Some clouds count their rows. */
const id = z.union([z.string(), z.number()]).transform(String);
/** What a cloud leaves out and what it has as null are the same to whoever reads it. */
const text = z
  .string()
  .nullish()
  .transform((value) => value ?? "");
const textOrNull = z
  .string()
  .nullish()
  .transform((value) => value ?? null);
const texts = z
  .array(z.string())
  .nullish()
  .transform((value) => value ?? []);
const flag = z
  .boolean()
  .nullish()
  .transform((value) => value === true);

export const DEPLOY_CHECK_KEYS = ["permission", "tools", "repo", "hosting", "domain", "wordpress"] as const;
export type DeployCheckKey = (typeof DEPLOY_CHECK_KEYS)[number];

/** Whether the user and this machine can do one thing that a deploy needs. */
export const deployCheckSchema = z.object({
  key: z.enum(DEPLOY_CHECK_KEYS),
  label: z.string(),
  status: z.enum(["passed", "failed", "unknown"]),
  detail: text,
  /** Who can give what is missing. */
  grantedBy: textOrNull,
});
export type DeployCheck = z.infer<typeof deployCheckSchema>;

export const DEPLOY_ENVIRONMENTS = ["staging", "production"] as const;
export type DeployEnvironment = (typeof DEPLOY_ENVIRONMENTS)[number];

const deployStepSchema = z.object({
  /** Its place in the run, from 0. */
  idx: z.number(),
  key: z.string(),
  title: z.string(),
  /** "manual" waits for a person, "brain" runs in the team cloud, any other on the machine of whoever goes on. */
  kind: z.string(),
  status: z.enum(["pending", "running", "passed", "failed", "skipped"]),
  /** Keys of access checks; a newer cloud may know more of them. */
  needs: texts,
  /** Keys of the steps that have to be done before. */
  after: texts,
  /** How long the claim of a running step holds. */
  leaseUntil: textOrNull,
  actorName: textOrNull,
  heldByMe: flag,
  startedAt: textOrNull,
  finishedAt: textOrNull,
  attempts: z
    .number()
    .nullish()
    .transform((value) => value ?? 0),
  skippable: flag,
  skipReason: textOrNull,
  /** What the last attempt has to say. */
  output: textOrNull,
  /** What the step recorded for those after it. */
  data: z
    .record(z.string(), z.unknown())
    .nullish()
    .transform((value) => value ?? {}),
});
export type DeployStep = z.infer<typeof deployStepSchema>;

/** One site on its way live. The team cloud keeps it, and every machine of the organization sees the same. */
export const deployRunSchema = z.object({
  id,
  siteId: id,
  /** "hosting", "wordpress" or "restore". */
  playbook: z.string(),
  environment: z.enum(DEPLOY_ENVIRONMENTS),
  status: z.enum(["active", "succeeded", "failed", "cancelled"]),
  /** Empty where nothing gets a name of its own. */
  domain: text,
  aliases: texts,
  targetId: id.nullish().transform((value) => value ?? null),
  targetLabel: text,
  options: z
    .object({
      hostChanges: flag,
      tagIds: texts,
      registryEntryId: textOrNull,
    })
    .nullish()
    .transform((value) => value ?? { hostChanges: false, tagIds: [], registryEntryId: null }),
  /** "<owner/name>@<commit>:<path>", once the source is fetched. */
  sourceRef: textOrNull,
  startedByName: text,
  startedAt: text,
  steps: z.array(deployStepSchema),
});
export type DeployRun = z.infer<typeof deployRunSchema>;

const deployTargetSchema = z.object({
  id,
  label: z.string(),
  /** "hosting" or "wordpress". */
  kind: z.string(),
  isDefault: flag,
  /** Who gives access to the host. */
  accessContact: textOrNull,
});
export type DeployTarget = z.infer<typeof deployTargetSchema>;

export const deployTargetsSchema = z.object({
  targets: z
    .array(deployTargetSchema)
    .nullish()
    .transform((value) => value ?? []),
});

export const hostingStatusSchema = z.object({
  canHost: flag,
  reason: textOrNull,
  ownerName: textOrNull,
  /** With neither of these, going live adds a monthly charge. */
  comped: flag,
  siteBilled: flag,
});
export type HostingStatus = z.infer<typeof hostingStatusSchema>;

const visits = z.object({ visits: z.number(), pageViews: z.number() });

export const trafficReportSchema = z.object({
  hosts: z
    .array(z.object({ siteId: id, hostname: z.string(), last7: visits, last30: visits }))
    .nullish()
    .transform((value) => value ?? []),
});
export type TrafficReport = z.infer<typeof trafficReportSchema>;
