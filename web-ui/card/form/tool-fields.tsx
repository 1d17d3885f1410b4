/*
 * Shows three foldable lists from which the user picks what a card's agent gets. What can be
 * picked comes from the server for the project's `slug`, and what is picked comes from the card. A
 * change replaces the card's whole list through `edits.choose`. The folding and the search text
 * are local and aren't saved.
 */
import { useState } from "react";
import { SkillsPicker } from "../../kit/forms/skills-picker.js";
import { rpc } from "../../kit/rpc.js";
import { toggled } from "../../kit/toggled.js";
import { FoldingSection } from "../../shell/cards/folding-section.js";
import { McpServerList, PreCommandList, ProjectKeywords } from "../../shell/cards/tool-lists.js";
import type { CardFieldsProps } from "./card-fields.js";

/**
 * Five minutes. Within that time, opening another card of the same project reuses the loaded
 * skills.
 */
const SKILLS_FRESH_MS = 300_000;

/** The skills, commands and MCP servers that the card's agent should use. */
export function ToolFields(props: CardFieldsProps) {
  const { skills = [], preCommands = [], mcps = [] } = props.card;
  // Kept here and not in `Skills`, so that the search text doesn't depend on the list staying
  // mounted while its section is folded.
  const [search, setSearch] = useState("");
  // Holds the folded sections and not the open ones, so all three start open.
  const [folded, setFolded] = useState<readonly string[]>([]);
  // Makes the props that connect a section to `folded`. The name is only a key, so it must differ
  // between sections: after "skills" is toggled once, `folded` is ["skills"] and the other two
  // stay open.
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

/**
 * `query.data` has the skills on offer, and `skills` the ids chosen on the card. Until the query
 * answers, the picker gets an empty list together with the loading flag, so the two cases can be
 * told apart.
 */
function Skills({ open: { slug, edits }, card: { skills = [] }, search, onSearch }: SkillsProps) {
  const query = rpc.board.listAvailableSkills.useQuery({ slug }, { staleTime: SKILLS_FRESH_MS });
  return (
    // Some users have hundreds of skills, so the list scrolls. The padding leaves room for focus rings, which would be
    // cut off.
    <div className="-m-1 max-h-[30rem] overflow-y-auto p-1">
      <SkillsPicker
        skills={query.data ?? []}
        loading={query.isPending}
        error={query.error}
        search={search}
        onSearchChange={onSearch}
        isSelected={(id) => skills.includes(id)}
        toggle={(id) => edits.choose({ skills: toggled(skills, id) })}
      />
    </div>
  );
}

/**
 * Hands over the whole query and not just its data, so the list can also tell loading and failure
 * from an empty result.
 */
function PreCommands({ open: { slug, edits }, card: { preCommands = [] } }: CardFieldsProps) {
  const query = rpc.board.listAvailableCommands.useQuery({ slug });
  return (
    <PreCommandList
      query={query}
      chosen={preCommands}
      onChange={(chosen) => edits.choose({ preCommands: chosen })}
    />
  );
}

/**
 * The servers are chosen per card, but the keywords below them belong to the project. They are
 * undefined while the project is missing.
 */
function McpServers({ open: { slug, edits, project }, card: { mcps = [] } }: CardFieldsProps) {
  const query = rpc.board.listAvailableMcps.useQuery({ slug });
  return (
    <div className="flex flex-col gap-4">
      <McpServerList query={query} chosen={mcps} onChange={(chosen) => edits.choose({ mcps: chosen })} />
      <ProjectKeywords slug={slug} keywords={project?.context7Keywords} />
    </div>
  );
}
