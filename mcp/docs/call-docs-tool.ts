/*
 * Answers two documentation tools: one finds a library's id, the other fetches the docs for that
 * id. The docs come from the client, or from the tool server if the client returns nothing. Docs
 * that are still being indexed give a text that asks for a retry, while failed indexing throws.
 */
import type { CallToolResult } from "@modelcontextprotocol/sdk/types.js";
import type { DocsCloudClient, DocsQuestion } from "../../server/cloud/docs/docs-cloud-client.js";

const DEFAULT_RETRY_MS = 20_000;

type Args = Record<string, unknown>;

export interface DocsService {
  client: Pick<DocsCloudClient, "resolve" | "get">;
  /** Asks the team cloud's tool server instead, because some clouds only offer their documentation there. */
  askToolServer(question: DocsQuestion): Promise<CallToolResult>;
}

/**
 * Missing values become "", and others their text, such as 42 to "42".
 */
const text = (value: unknown) => (value === undefined || value === null ? "" : String(value));

/** Answers an agent's question about a library. */
export async function callDocsTool(
  service: DocsService,
  name: string,
  args: Args,
): Promise<string | CallToolResult> {
  switch (name) {
    case "resolve_library_id":
      return candidatesOf(service, text(args.name));
    case "get_library_docs": {
      const { id, topic, tokens } = args;
      // Spreading false adds no key, so tokens is left out unless it is a number.
      const question = { id: text(id), topic: text(topic), ...(typeof tokens === "number" && { tokens }) };
      return docsOf(service, question);
    }
    default:
      throw new Error(`Unknown tool: ${name}`);
  }
}

async function candidatesOf({ client }: DocsService, name: string): Promise<string> {
  const { candidates = [] } = await client.resolve(name);
  if (candidates.length === 0) return "No matching library found.";
  const lines = candidates.map(({ id, ecosystem, repo_url }) => `${id} — ${ecosystem} — ${repo_url}`);
  return ["Candidates (pass an id to get_library_docs):", ...lines].join("\n");
}

async function docsOf(service: DocsService, question: DocsQuestion): Promise<string | CallToolResult> {
  const docs = await service.client.get(question);
  if (!docs) return service.askToolServer(question);
  const { status, markdown = "", retryAfterMs = DEFAULT_RETRY_MS, error } = docs;
  if (status === "ready") return markdown;
  if (status === "indexing") {
    // Rounds to whole seconds: 1,500 ms gives ~2s, and the default ~20s.
    const seconds = Math.round(retryAfterMs / 1000);
    return `Docs for ${question.id} are being indexed; retry get_library_docs in ~${seconds}s.`;
  }
  // Any other status ends here. With ||, an empty error text also becomes "unknown error".
  throw new Error(`Docs indexing failed for ${question.id}: ${error || "unknown error"}`);
}
