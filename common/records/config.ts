/*
 * Describes the app's settings as zod schemas and derives the TypeScript types from them, so that
 * validation and types stay in step. Smaller schemas for sections are combined in
 * `appConfigSchema`. The exported object schemas are loose, so settings they don't list survive
 * parsing. Defaults inside an optional section only apply if that section is present: without
 * `cloud` the result has none, but `cloud: {}` becomes disabled, with an empty `workersUrl` and
 * "http" as transport.
 */
import { z } from "zod";
import { TIME_DESTINATIONS } from "../time/trackers.js";
import { columnSchema } from "./board.js";
import { cardDefaultsSchema } from "./project.js";

const text = z.string().optional();
/** Use this schema for every setting that must not be shown or logged, because `secret-keys.ts` finds secrets by it. */
export const secretText = z.string().optional();
/**
 * Has no default, so a setting that was never made stays undefined and can be told apart from
 * false.
 */
const flag = z.boolean().optional();
/**
 * The section may be missing, but `{}` fails because `enabled` itself is required. This object
 * isn't loose, so other keys in it are dropped.
 */
const enabled = z.object({ enabled: z.boolean() }).optional();
const apiKey = z.looseObject({ apiKey: secretText }).optional();
/**
 * Leaves out a default, because the users differ: the cloud section falls back to "http", while a
 * client organization keeps undefined.
 */
const mcpTransport = z.enum(["http", "stdio"]);

/**
 * A model can't be set alone: `{ model: "x" }` fails without a provider.
 */
const workflow = z
  .object({
    provider: z.enum(["claude-code", "anthropic", "openai", "gemini", "custom"]),
    model: text,
  })
  .optional();

export const cloudSectionSchema = z.looseObject({
  enabled: z.boolean().default(false),
  workersUrl: z.string().default(""),
  /** Only set on a machine without a keychain. */
  apiToken: secretText,
  machineId: text,
  deviceId: text,
  isPlatform: flag,
  mcpTransport: mcpTransport.default("http"),
});

/**
 * These entries are checked as part of the whole config, so a single one without `name` or
 * `workersUrl` makes the config fail to parse.
 */
export const clientOrganizationSchema = z.looseObject({
  name: z.string(),
  workersUrl: z.string(),
  mcpTransport: mcpTransport.optional(),
  pagesUrl: text,
});
export type ClientOrganization = z.infer<typeof clientOrganizationSchema>;

/**
 * A default only replaces a missing value. An unknown `keymap` is rejected and doesn't fall back
 * to "default".
 */
export const editorSectionSchema = z.looseObject({
  keymap: z.enum(["default", "jetbrains", "vim", "emacs"]).default("default"),
  palette: text,
  customBase: text,
  customColors: z.record(z.string(), z.string()).optional(),
  lockFilesDuringTurns: flag,
  keepAwakeDuringTurns: flag,
});

/**
 * The first four settings have neither a default nor `optional()`, so the input must contain them.
 * Nothing here catches errors: one wrong value, such as 0 for `maxConcurrentTasks`, rejects the
 * config as a whole.
 */
export const appConfigSchema = z.looseObject({
  defaultAgent: z.string(),
  theme: z.enum(["dark", "light"]),
  port: z.number(),
  defaultColumns: z.array(columnSchema),
  maxConcurrentTasks: z.number().int().min(1).default(5),
  coworkerHandoffEnabled: z.boolean().default(false),
  projectBrowseStartPath: text,
  reviewBaseUrl: text,
  quellanBaseUrl: text,
  quellanClientId: text,
  dnaRepo: text,
  studioBaseUrl: text,
  studioToken: secretText,
  orgPagesUrl: text,
  activeOrganization: text,
  marrowbyBaseUrl: text,
  marrowbyApiToken: secretText,
  marrowbyIssuedToken: secretText,
  teamworkSiteUrl: text,
  teamworkApiKey: secretText,
  clockifyApiKey: secretText,
  clockifyWorkspaceId: text,
  timeDestination: z.enum(TIME_DESTINATIONS).optional(),
  /** Whether a project's hours are logged automatically, by project slug. */
  timeAutoLog: z.record(z.string(), z.boolean()).optional(),
  studioExportsDir: text,
  studioDesignsDir: text,
  rirorazServerPath: text,
  claudeBaseDir: text,
  cloudflareAccountId: text,
  googleOAuthClientId: text,
  googleOAuthClientSecret: secretText,
  linkBrowser: z.enum(["system", "chrome", "safari", "firefox", "edge", "arc"]).optional(),
  teamHarnessSetup: flag,
  marrowbyFromQuellan: flag,
  getStartedDismissed: flag,
  boardMcp: flag,
  clientOrganizations: z.record(z.string(), clientOrganizationSchema).optional(),
  showcase: z
    .looseObject({
      enabled: z.boolean().default(false),
      pagesProject: z.string().default("designs"),
      publicUrl: text,
      title: z.string().default("Preview Showcase"),
      crossMachineSync: z.boolean().default(false),
    })
    .optional(),
  cloud: cloudSectionSchema.optional(),
  content: z
    .looseObject({
      seoTitleMax: z.number().int().min(1).default(60),
      seoDescriptionMax: z.number().int().min(1).default(160),
    })
    .optional(),
  models: z
    .looseObject({
      providers: z
        .looseObject({
          anthropic: apiKey,
          openai: apiKey,
          gemini: apiKey,
          custom: z.looseObject({ baseUrl: z.string(), apiKey: secretText }).optional(),
        })
        .optional(),
      workflows: z.looseObject({ chat: workflow, content: workflow, research: workflow }).optional(),
    })
    .optional(),
  gmail: z.looseObject({ enabled: flag }).optional(),
  integrations: z
    .looseObject({ gmail: enabled, outlook: enabled, github: enabled, gitlab: enabled, teamwork: enabled })
    .optional(),
  email: z.looseObject({ provider: z.enum(["gmail", "o365"]).default("gmail"), signOff: text }).optional(),
  cardDefaults: cardDefaultsSchema.optional(),
  repoBaseRefs: z.record(z.string(), z.string()).optional(),
  editor: editorSectionSchema.optional(),
});
/**
 * The type after parsing, in which settings with a default, such as `maxConcurrentTasks`, are
 * present even if the input lacked them.
 */
export type AppConfig = z.infer<typeof appConfigSchema>;
