import { DocKeywordsEditor } from "../../kit/forms/doc-keywords-editor.js";
import { readFailureText } from "../../kit/read-failure.js";
import { type RpcOutputs, server } from "../../kit/rpc.js";
import { pageCache } from "../page-cache.js";
import { type ProjectChange, projectKeywords } from "../saved-settings.js";
import { CheckList } from "./check-list.js";

/* The lists of tools that an agent can get besides its prompt, for new cards, imported cards and existing ones. */

interface ToolListProps<Tools> {
  query: { data?: Tools; isPending: boolean; error: unknown };
  chosen: readonly string[];
  onChange: (chosen: string[]) => void;
}

const failureOf = ({ data, error }: { data?: unknown; error: unknown }) =>
  error && data === undefined ? readFailureText(error) : null;

type Commands = RpcOutputs["board"]["listAvailableCommands"];

export function PreCommandList({ query, chosen, onChange }: ToolListProps<Commands>) {
  return (
    <CheckList
      isLoading={query.isPending}
      loadingText="Loading commands..."
      failure={failureOf(query)}
      emptyText="No slash commands found in ~/.claude/commands/ or this project's .claude/commands/."
      rows={(query.data ?? []).map(({ name, source, plugin, description }) => ({
        value: name,
        label: `/${name}`,
        tag: source === "project" ? "project" : plugin,
        description,
      }))}
      chosen={chosen}
      onChange={onChange}
    />
  );
}

const mcpTags: Record<string, string> = {
  project: "project",
  "user-settings": "settings",
  "claude-cli": "active",
};

export function McpServerList({
  query,
  chosen,
  onChange,
}: ToolListProps<RpcOutputs["board"]["listAvailableMcps"]>) {
  return (
    <CheckList
      isLoading={query.isPending}
      loadingText="Loading MCP servers..."
      failure={failureOf(query)}
      emptyText="No MCP servers configured in ~/.claude.json, ~/.claude/settings.json, or this project's .mcp.json."
      rows={(query.data ?? []).map(({ name, source }) => ({
        value: name,
        label: name,
        tag: mcpTags[source] ?? "global",
      }))}
      chosen={chosen}
      onChange={onChange}
    />
  );
}

/** Edits the project's keywords, which apply to all of its cards. */
export function ProjectKeywords({ slug, keywords = [] }: { slug: string; keywords?: string[] }) {
  const save = async (change: ProjectChange) => {
    await server.project.updateMeta.mutate({ slug, ...change });
    await pageCache.project.get.invalidate();
  };
  return (
    <DocKeywordsEditor
      keywords={keywords}
      {...projectKeywords(slug, save)}
      onSuggest={() => server.project.suggestDocKeywords.query({ slug })}
    />
  );
}
