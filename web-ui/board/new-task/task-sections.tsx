import { SkillsPicker } from "../../kit/forms/skills-picker.js";
import { toggled } from "../../kit/toggled.js";
import { FoldingSection } from "../../shell/cards/folding-section.js";
import { McpServerList, PreCommandList, ProjectKeywords } from "../../shell/cards/tool-lists.js";
import type { SectionName } from "./form-state.js";
import { docServers, type ResolvedForm } from "./resolve-form.js";
import { type TaskDraft, useDraftState } from "./task-draft.js";
import type { TaskData } from "./use-task-data.js";

interface TaskSectionsProps {
  draft: TaskDraft;
  slug: string;
  data: TaskData;
  resolved: ResolvedForm;
}

/** The settings that most cards leave unchanged. */
export function TaskSections({ draft, slug, data, resolved }: TaskSectionsProps) {
  const { form } = useDraftState(draft);
  const { skills, mcps } = resolved;
  const { preCommands, sections } = form;
  const fold = (name: SectionName, isOpen: boolean) => ({
    isOpen,
    onToggle: () => draft.change({ sections: { ...form.sections, [name]: !isOpen } }),
  });
  return (
    <div className="divide-y divide-hairline border-t border-hairline">
      <FoldingSection
        title="Pre-commands"
        count={preCommands.length}
        note="Run before the prompt"
        help="Slash commands typed into the terminal before your prompt — used to load skills, set context, or prime the session. Sourced from ~/.claude/commands/ and the project's .claude/commands/."
        {...fold("preCommands", sections.preCommands ?? false)}
      >
        <PreCommandList
          query={data.commands}
          chosen={preCommands}
          onChange={(chosen) => draft.change({ preCommands: chosen })}
        />
      </FoldingSection>
      <FoldingSection
        title="MCP Servers"
        count={mcps.length}
        tone="done"
        note="Prefer for this task"
        help="Soft hint to Claude about which MCP servers to favor for this task. All configured MCPs always load — this just tells Claude which to prefer."
        {...fold("mcps", sections.mcps ?? docServers(data.answers).length > 0)}
      >
        <McpServerList
          query={data.mcps}
          chosen={mcps}
          onChange={(chosen) => draft.change({ mcps: chosen })}
        />
        {data.project && (
          <div className="mt-4">
            <ProjectKeywords slug={slug} keywords={data.project.context7Keywords} />
          </div>
        )}
      </FoldingSection>
      <FoldingSection
        title="Skills"
        count={skills.length}
        help='Prepends "Use these skills for this task: …" to your prompt so Claude pulls in the listed superpowers skills.'
        {...fold("skills", sections.skills ?? false)}
      >
        <SkillsPicker
          skills={data.skills.data ?? []}
          loading={data.skills.isPending}
          error={data.skills.error}
          search={form.skillSearch}
          onSearchChange={(skillSearch) => draft.change({ skillSearch })}
          isSelected={(id) => skills.includes(id)}
          toggle={(id) => draft.change({ skills: toggled(skills, id) })}
        />
      </FoldingSection>
    </div>
  );
}
