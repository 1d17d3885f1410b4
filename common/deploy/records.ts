import { z } from "zod";

/** Converts ids to text, because some clouds use numbers. */
const id = z.union([z.string(), z.number()]).transform(String);
/** Some clouds leave a field out, others send null. Both mean the same. */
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

/** The result of checking one thing that the user or this machine needs for a deploy. */
export const deployCheckSchema = z.object({
  key: z.enum(DEPLOY_CHECK_KEYS),
  label: z.string(),
  status: z.enum(["passed", "failed", "unknown"]),
  detail: text,
  /** Who can grant what is missing. */
  grantedBy: textOrNull,
});
export type DeployCheck = z.infer<typeof deployCheckSchema>;

export const DEPLOY_ENVIRONMENTS = ["staging", "production"] as const;
export type DeployEnvironment = (typeof DEPLOY_ENVIRONMENTS)[number];

const deployStepSchema = z.object({
  /** The step's position in the run, starting at 0. */
  idx: z.number(),
  key: z.string(),
  title: z.string(),
  /**
   * "manual" waits for a person, "brain" runs in the team cloud, and any other kind on the machine of the user who
   * continues the run.
   */
  kind: z.string(),
  status: z.enum(["pending", "running", "passed", "failed", "skipped"]),
  /** Keys of the access checks that must pass before the step can start. A newer cloud may send unknown ones. */
  needs: texts,
  /** Keys of the steps that must be done first. */
  after: texts,
  /** Until when the step is reserved for the machine that runs it. */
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
  /** The message of the last attempt. */
  output: textOrNull,
  /** What the step recorded for later steps. */
  data: z
    .record(z.string(), z.unknown())
    .nullish()
    .transform((value) => value ?? {}),
});
export type DeployStep = z.infer<typeof deployStepSchema>;

/** One deploy of a site. It is stored in the team cloud, and every machine of the organization sees the same. */
export const deployRunSchema = z.object({
  id,
  siteId: id,
  /** "hosting", "wordpress" or "restore". */
  playbook: z.string(),
  environment: z.enum(DEPLOY_ENVIRONMENTS),
  status: z.enum(["active", "succeeded", "failed", "cancelled"]),
  /** Empty if the site gets no domain of its own. */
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
  /** The deployed source, as "<owner/name>@<commit>:<path>". Null until it is fetched. */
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
  /** Who can give access to the host. */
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
  /** If neither `comped` nor `siteBilled` is true, going live adds a monthly charge. */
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
