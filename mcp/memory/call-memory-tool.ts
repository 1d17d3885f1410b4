/*
 * Turns a named tool call into a request to the memory client and its answer into text. Arguments
 * arrive as unknown values, so small converters bring them to the types the client takes. The
 * reading tools return indented JSON, while saving checks its input first and returns a sentence.
 */
import type { MemoryCloudClient } from "../../server/cloud/memory/memory-cloud-client.js";

type Args = Record<string, unknown>;

const text = (value: unknown) => (value === undefined || value === null ? "" : String(value));
/**
 * A number sent as a string, such as "5", becomes undefined rather than 5, just like a missing
 * one.
 */
const numberOf = (value: unknown) => (typeof value === "number" ? value : undefined);
const asJson = (value: unknown) => JSON.stringify(value, null, 2);

/** Runs a tool with which an agent reads or extends its project's memory. */
export async function callMemoryTool(
  client: MemoryCloudClient,
  slug: string,
  name: string,
  args: Args,
): Promise<string> {
  switch (name) {
    case "search_memory":
      return asJson((await client.search(slug, text(args.query), numberOf(args.limit))).hits);
    case "get_knowledge":
      return asJson((await client.knowledge(slug)).memories);
    case "get_related":
      return asJson((await client.related(slug, text(args.id), { hops: numberOf(args.hops) })).related);
    case "save_memory":
      return save(client, slug, args);
    default:
      throw new Error(`Unknown tool: ${name}`);
  }
}

const TYPES = ["decision", "convention", "fact", "gotcha", "reference", "note"];

async function save(client: MemoryCloudClient, slug: string, args: Args): Promise<string> {
  // Trimming serves only this test: a title of spaces counts as missing, but " Shop " is stored
  // with its spaces.
  const isWhole = TYPES.includes(text(args.type)) && text(args.title).trim() && text(args.body).trim();
  if (!isWhole) {
    throw new Error("Give type (decision, convention, fact, gotcha, reference or note), title and body.");
  }
  // Anything other than exactly "org" falls back to the project.
  const scope = args.scope === "org" ? "org" : "project";
  const { id } = await client.save(scope === "org" ? null : slug, {
    type: text(args.type),
    title: text(args.title),
    body: text(args.body),
    ...(Array.isArray(args.tags) && { tags: args.tags.map(text) }),
    scope,
    // Keep null, because it means the whole organization.
    ...("group_id" in args && { group_id: args.group_id === null ? null : text(args.group_id) }),
  });
  return `Saved memory ${id} (${scope}).`;
}
