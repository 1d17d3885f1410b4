/*
 * Declares the tools an agent can use on its project's memory and, in a second list, those for the
 * agreed scope. The function at the end joins the two lists or leaves the second out. The schemas
 * only tell the agent what to send; the checks are made where a call is handled.
 */
import type { Tool } from "@modelcontextprotocol/sdk/types.js";

/**
 * Each name here needs its case in callMemoryTool, which throws for a name it doesn't know. The
 * types offered by save_memory are repeated there as TYPES, so a new type must be added in both
 * places, or the tool refuses what its schema offers.
 */
const MEMORY_TOOLS: readonly Tool[] = [
  {
    name: "search_memory",
    description:
      "Search this project's shared memory (decisions, conventions, facts, gotchas) plus the org-global tier. Use before implementing to recall prior decisions.",
    inputSchema: {
      type: "object",
      properties: {
        query: { type: "string", description: "What to recall" },
        limit: { type: "number", description: "Max results (default 8)" },
      },
      required: ["query"],
    },
  },
  {
    name: "save_memory",
    description:
      'Save a durable memory to the project\'s shared knowledge base. Use for decisions, conventions, facts, gotchas worth remembering across sessions. Set scope:"org" for a cross-project standard.',
    inputSchema: {
      type: "object",
      properties: {
        type: { type: "string", enum: ["decision", "convention", "fact", "gotcha", "reference", "note"] },
        title: { type: "string" },
        body: { type: "string" },
        tags: { type: "array", items: { type: "string" } },
        group_id: {
          type: ["string", "null"],
          description:
            "Department to save into; you must belong to it. Omit for your default department, null for organization-wide.",
        },
        scope: { type: "string", enum: ["project", "org"] },
      },
      required: ["type", "title", "body"],
    },
  },
  {
    name: "get_knowledge",
    description: "Return the curated knowledge base for this project for orientation.",
    inputSchema: { type: "object", properties: {} },
  },
  {
    name: "get_related",
    description: "Return memories linked to a given memory id (the [[link]] graph).",
    inputSchema: {
      type: "object",
      properties: {
        id: { type: "string", description: "The memory id to traverse from" },
        hops: { type: "number", description: "Graph traversal depth (1-3, default 2)" },
      },
      required: ["id"],
    },
  },
];

/**
 * Exported because runMemoryMcp also routes by it: a call whose name is in this list goes to the
 * scope service, any other to callMemoryTool. A scope tool placed in the other list would end as
 * an unknown tool.
 */
export const SCOPE_TOOLS: readonly Tool[] = [
  {
    name: "scope_item",
    description:
      "Get the full detail of one item in this project's agreed scope: description, source reference, milestone, status and linked work. Use it when the session preamble lists an item you need to read.",
    inputSchema: {
      type: "object",
      properties: {
        id: {
          type: "string",
          description: "The item id, or the 6-character suffix the session preamble shows",
        },
      },
      required: ["id"],
    },
  },
  {
    name: "scope_check",
    description:
      "Check whether a piece of work falls inside this project's agreed scope before starting it. Returns in, partial, out or no_scope, with the matching items or the exclusion; it records nothing.",
    inputSchema: {
      type: "object",
      properties: {
        work: { type: "string", description: "What you are about to build, fix or change" },
      },
      required: ["work"],
    },
  },
];

/**
 * Without scope this returns the shared array itself, not a copy, so callers must not change it;
 * the readonly type enforces that at compile time.
 */
export function memoryMcpTools(hasScope: boolean): readonly Tool[] {
  return hasScope ? [...MEMORY_TOOLS, ...SCOPE_TOOLS] : MEMORY_TOOLS;
}
