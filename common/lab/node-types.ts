/*
 * Holds one table of node types and derives the rest from it: the union of type names, the
 * exported record, a guard for unknown input and the ordered list. A new row therefore extends all
 * of them at once, and the compiler refuses a row whose shape isn't in the vocabulary. The table
 * itself is private, and other modules see it through a read-only type.
 */
import type { BlueprintShape } from "./vocabulary.js";

/** What a node can represent, in the order in which the types are listed. */
const TYPES = {
  frontend: { shape: "browser", label: "Frontend" },
  api: { shape: "pill", label: "API" },
  service: { shape: "hexagon", label: "Service" },
  database: { shape: "cylinder", label: "Database" },
  queue: { shape: "pipe", label: "Queue" },
  cache: { shape: "chip", label: "Cache" },
  external: { shape: "cloud", label: "External" },
  note: { shape: "sticky", label: "Note" },
  custom: { shape: "card", label: "Custom" },
  page: { shape: "browser", label: "Page" },
  component: { shape: "card", label: "Component" },
  layout: { shape: "card", label: "Layout" },
  state: { shape: "cylinder", label: "State Store" },
  hook: { shape: "card", label: "Hook" },
  router: { shape: "card", label: "Router" },
  client: { shape: "pill", label: "API Client" },
  asset: { shape: "card", label: "Asset" },
  endpoint: { shape: "pill", label: "Endpoint" },
  middleware: { shape: "card", label: "Middleware" },
  controller: { shape: "hexagon", label: "Controller" },
  auth: { shape: "shield", label: "Auth Guard" },
  validator: { shape: "shield", label: "Validator" },
  ratelimit: { shape: "shield", label: "Rate Limiter" },
  webhook: { shape: "pill", label: "Webhook" },
  job: { shape: "card", label: "Job" },
  module: { shape: "hexagon", label: "Module" },
  worker: { shape: "hexagon", label: "Worker" },
  scheduler: { shape: "card", label: "Scheduler" },
  handler: { shape: "hexagon", label: "Event Handler" },
  adapter: { shape: "card", label: "Adapter" },
  config: { shape: "card", label: "Config" },
  table: { shape: "cylinder", label: "Table" },
  view: { shape: "cylinder", label: "View" },
  index: { shape: "cylinder", label: "Index" },
  procedure: { shape: "hexagon", label: "Stored Proc" },
  migration: { shape: "card", label: "Migration" },
  topic: { shape: "pipe", label: "Topic" },
  producer: { shape: "pill", label: "Producer" },
  consumer: { shape: "pill", label: "Consumer" },
  deadletter: { shape: "pipe", label: "Dead Letter" },
  request: { shape: "pill", label: "Request" },
  response: { shape: "pill", label: "Response" },
  dataload: { shape: "cylinder", label: "Data Load" },
  transform: { shape: "hexagon", label: "Transform" },
  validate: { shape: "shield", label: "Validate" },
  decision: { shape: "diamond", label: "Decision" },
  error: { shape: "card", label: "Error" },
  retry: { shape: "chip", label: "Retry" },
} as const satisfies Record<string, { shape: BlueprintShape; label: string }>;

/**
 * This works because `as const satisfies` checks the rows without widening the table, so its keys
 * stay literal names. Annotating the table as a record with string keys would turn this type into
 * `string`.
 */
export type BlueprintNodeType = keyof typeof TYPES;

/** The label of each type, and the shape of its nodes unless they have a type of the user's own. */
export const NODE_TYPES: Readonly<Record<BlueprintNodeType, { shape: BlueprintShape; label: string }>> =
  TYPES;

/**
 * Takes a value of any type, so that unparsed input can be narrowed here. Only the table's own
 * keys count: "constructor" gives false, while the `in` operator would find it on the prototype.
 */
export function isNodeType(word: unknown): word is BlueprintNodeType {
  return typeof word === "string" && Object.hasOwn(TYPES, word);
}

/**
 * `Object.keys` is typed as `string[]`, so the guard is here to narrow the type and removes
 * nothing. The order is that of the rows as long as no key looks like an integer, because
 * JavaScript lists such keys first.
 */
export const BLUEPRINT_NODE_TYPES: readonly BlueprintNodeType[] = Object.keys(TYPES).filter(isNodeType);
