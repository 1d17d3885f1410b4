import { isObject, type JsonObject } from "./json.js";
import type { CardDefaults } from "./records/project.js";

/** A named starting point for a new card. */
export interface TaskTemplate {
  id: string;
  name: string;
  prompt: string;
  /** Templates of one group stand under its heading. */
  group?: string;
  options?: CardDefaults;
  /** Ids of the skills that the card starts with. */
  skills: string[];
}

const TEXT_OPTIONS = ["baseRef", "model", "agent", "effort", "isolation"];
/** Older files hold these three beside the name instead of among the options. */
const OLD_OPTIONS = ["autoReview", "autoCommit", "planMode"] as const;
const FLAG_OPTIONS = [...OLD_OPTIONS, "skipPermissions", "skerrow"];

/** Reads a template as it was stored, built in or sent by the team cloud, in any of its forms. */
export function normalizeTemplate(entry: unknown): TaskTemplate {
  const stored = isObject(entry) ? entry : {};
  const group = textOf(stored.group);
  const options = optionsOf(stored);
  return {
    id: textOf(stored.id),
    name: textOf(stored.name),
    prompt: textOf(stored.prompt),
    ...(group && { group }),
    ...(options && { options }),
    skills: Array.isArray(stored.skills) ? stored.skills.map(textOf) : [],
  };
}

function optionsOf(stored: JsonObject): CardDefaults | undefined {
  if (isCardDefaults(stored.options)) return stored.options;
  const old: CardDefaults = {};
  for (const key of OLD_OPTIONS) {
    const value = stored[key];
    if (typeof value === "boolean") old[key] = value;
  }
  return Object.keys(old).length > 0 ? old : undefined;
}

function isCardDefaults(value: unknown): value is CardDefaults {
  if (!isObject(value)) return false;
  const isA = (type: string) => (key: string) => value[key] === undefined || typeof value[key] === type;
  return TEXT_OPTIONS.every(isA("string")) && FLAG_OPTIONS.every(isA("boolean"));
}

function textOf(value: unknown): string {
  return value === undefined || value === null ? "" : String(value);
}
