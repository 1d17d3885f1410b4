/*
 * Describes two documentation tools as plain data: what an agent reads about each one and the JSON
 * schema of its arguments. The tool server publishes this list, and callDocsTool answers the
 * calls. The two build on each other, because the id that get_library_docs requires is one that
 * resolve_library_id returned.
 */
import type { Tool } from "@modelcontextprotocol/sdk/types.js";

/**
 * The string "get_library_docs" also appears in run-docs-mcp.ts, as the name of the tool to ask
 * for in the cloud, so a rename here doesn't carry over to that request.
 */
export const DOCS_TOOLS: readonly Tool[] = [
  {
    name: "resolve_library_id",
    description:
      'Resolve a library/package name ("next", "laravel/framework") to a canonical documentation library id. Call this ' +
      "first; it returns candidate ids and starts indexing the docs. Pass the chosen id to get_library_docs.",
    inputSchema: {
      type: "object",
      properties: { name: { type: "string", description: "The library or package name to resolve." } },
      required: ["name"],
    },
  },
  {
    name: "get_library_docs",
    description:
      "Fetch up-to-date documentation for a resolved library id, focused on a topic. Returns assembled markdown. If " +
      "the library is still indexing, retry in ~20s.",
    inputSchema: {
      type: "object",
      properties: {
        id: { type: "string", description: "A library id from resolve_library_id, e.g. npm/next@15.1.0" },
        topic: {
          type: "string",
          description: "The topic/question to focus the docs on, e.g. 'middleware'.",
        },
        tokens: { type: "number", description: "Optional max tokens of docs to return (default 5000)." },
      },
      required: ["id", "topic"],
    },
  },
];
