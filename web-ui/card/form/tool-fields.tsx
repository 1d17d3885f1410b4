import { useState } from "react";
import { DocKeywordsEditor } from "../../kit/forms/doc-keywords-editor.js";
import { SkillsPicker } from "../../kit/forms/skills-picker.js";
import { rpc, server } from "../../kit/rpc.js";
import { CheckList, toggled } from "../../shell/cards/check-list.js";
import { FoldingSection } from "../../shell/cards/folding-section.js";
import { pageCache } from "../../shell/page-cache.js";
import type { CardFieldsProps } from "./card-fields.js";

const SKILLS_FRESH_MS = 300_000;

const mcpTags: Record<string, string> = {
  project: "project",
  "user-settings": "settings",
  "claude-cli": "active",
};

/** What the agent is to use. */
export function ToolFields(props: CardFieldsProps) {
  const { skills = [], preCommands = [], mcps = [] } = props.card;
  const [search, setSearch] = useState("");
  const [folded, setFolded] = useState<readonly string[]>([]);
  const fold = (name: string) => ({
    isOpen: !folded.includes(name),
    onToggle: () => setFolded(toggled(folded, name)),
  });
  return (
    <div className="divide-y divide-hairline border-y border-hairline">
      <FoldingSection title="Skills" count={skills.length} {...fold("skills")}>
        <Skills {...props} search={search} onSearch={setSearch} />
      </FoldingSection>
      <FoldingSection
        title="Pre-commands"
        count={preCommands.length}
        note="Run before the prompt"
        {...fold("commands")}
      >
        <PreCommands {...props} />
      </FoldingSection>
      <FoldingSection
        title="MCP Servers"
        count={mcps.length}
        tone="done"
        note="Prefer for this task"
        {...fold("mcps")}
      >
        <McpServers {...props} />
      </FoldingSection>
    </div>
  );
}

interface SkillsProps extends CardFieldsProps {
  search: string;
  onSearch: (text: string) => void;
}

function Skills({ open: { slug, edits }, card: { skills = [] }, search, onSearch }: SkillsProps) {
  const query = rpc.board.listAvailableSkills.useQuery({ slug }, { staleTime: SKILLS_FRESH_MS });
  return (
    // Some people have hundreds. Room for the focus rings, which would be cut off.
    <div className="-m-1 max-h-[30rem] overflow-y-auto p-1">
      <SkillsPicker
        skills={query.data ?? []}
        loading={query.isPending}
        search={search}
        onSearchChange={onSearch}
        isSelected={(id) => skills.includes(id)}
        toggle={(id) => edits.choose({ skills: toggled(skills, id) })}
      />
    </div>
  );
}

function PreCommands({ open: { slug, edits }, card: { preCommands = [] } }: CardFieldsProps) {
  const query = rpc.board.listAvailableCommands.useQuery({ slug });
  return (
    <CheckList
      isLoading={query.isPending}
      loadingText="Loading commands..."
      emptyText="No slash commands found in ~/.claude/commands/ or this project's .claude/commands/."
      rows={(query.data ?? []).map(({ name, source, plugin, description }) => ({
        value: name,
        label: `/${name}`,
        tag: source === "project" ? "project" : plugin,
        description,
      }))}
      chosen={preCommands}
      onChange={(chosen) => edits.choose({ preCommands: chosen })}
    />
  );
}

function McpServers({ open: { slug, edits, project }, card: { mcps = [] } }: CardFieldsProps) {
  const query = rpc.board.listAvailableMcps.useQuery({ slug });
  return (
    <div className="flex flex-col gap-4">
      <CheckList
        isLoading={query.isPending}
        loadingText="Loading MCP servers..."
        emptyText="No MCP servers configured in ~/.claude.json, ~/.claude/settings.json, or this project's .mcp.json."
        rows={(query.data ?? []).map(({ name, source }) => ({
          value: name,
          label: name,
          tag: mcpTags[source] ?? "global",
        }))}
        chosen={mcps}
        onChange={(chosen) => edits.choose({ mcps: chosen })}
      />
      <DocKeywordsEditor
        keywords={project?.context7Keywords ?? []}
        onSave={async (context7Keywords) => {
          await server.project.updateMeta.mutate({ slug, context7Keywords });
          await pageCache.project.get.invalidate();
        }}
        onSuggest={() => server.project.suggestDocKeywords.query({ slug })}
      />
    </div>
  );
}
