import { isObject, type JsonObject } from "./json.js";
import type { CardDefaults } from "./records/project.js";

/** A template for new cards. */
export interface TaskTemplate {
  id: string;
  name: string;
  prompt: string;
  /** The heading under which the template is listed. */
  group?: string;
  options?: CardDefaults;
  /** Ids of the skills that the card starts with. */
  skills: string[];
}

const TEXT_OPTIONS = ["baseRef", "model", "agent", "effort", "isolation"];
/** In older files, these three are next to the name instead of in `options`. */
const OLD_OPTIONS = ["autoReview", "autoCommit", "planMode"] as const;
const FLAG_OPTIONS = [...OLD_OPTIONS, "skipPermissions", "skerrow"];

/** Reads a template in any of its forms. It may be stored, built in or from the team cloud. */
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
