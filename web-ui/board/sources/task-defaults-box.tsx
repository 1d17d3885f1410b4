/*
 * Shows the settings that apply to all tasks of a batch, folded behind a button with a one-line
 * summary. The values belong to the parent: each control reads from `value` and reports just the
 * field it changes through `onChange`. Opening the box mounts three groups, for how tasks run, for
 * on/off options and for tools, and the first and last of them fetch their choices from the
 * server. The project's keywords at the end are the exception, as they aren't part of these
 * values.
 */
import { type ReactNode, useId, useState } from "react";
import { effortChoices, isolationChoices } from "../../../common/card-defaults.js";
import { Badge, MonoText } from "../../kit/badge.js";
import { Field } from "../../kit/field.js";
import { SkillsPicker } from "../../kit/forms/skills-picker.js";
import { Icon } from "../../kit/icon.js";
import { rpc } from "../../kit/rpc.js";
import { optionsOf, Select } from "../../kit/select.js";
import { Switch } from "../../kit/switch.js";
import { toggled } from "../../kit/toggled.js";
import type { Tone } from "../../kit/tone.js";
import { RepoPicker } from "../../shell/cards/repo-picker.js";
import { McpServerList, PreCommandList, ProjectKeywords } from "../../shell/cards/tool-lists.js";
import { BaseBranchField } from "../new-task/run-fields.js";
import { summarizeDefaults, type TaskDefaults } from "./build-tasks-form.js";
import { SKILLS_FRESH_MS } from "./usual-skills.js";

interface TaskDefaultsBoxProps {
  slug: string;
  value: TaskDefaults;
  /** The text of the task, which helps to select the repositories. */
  prompt: string;
  /**
   * Gets only the changed fields, such as `{ autoCommit: true }`. The parent must merge them into
   * the current value, or the other settings would be lost.
   */
  onChange: (change: Partial<TaskDefaults>) => void;
}

/** The settings for all tasks. They are collapsed at first, with a summary in one line. */
export function TaskDefaultsBox(props: TaskDefaultsBoxProps) {
  // The groups exist only while the box is open. Their queries therefore aren't used before the
  // first opening, and closing the box clears the search for skills, but not the choices, which
  // are in `value`.
  const [isOpen, setOpen] = useState(false);
  return (
    <section className="rounded-card border border-hairline">
      <h3>
        <button
          type="button"
          aria-expanded={isOpen}
          onClick={() => setOpen(!isOpen)}
          className="focus-inset flex min-h-10 w-full items-center gap-2 rounded-card px-3 py-2 text-left"
        >
          <Icon name={isOpen ? "chevron-down" : "chevron-right"} className="text-muted" />
          <span className="font-medium">Defaults for all tasks</span>
          <MonoText className="ml-auto min-w-0 truncate">{summarizeDefaults(props.value)}</MonoText>
        </button>
      </h3>
      {isOpen && (
        <div className="flex flex-col gap-5 border-t border-hairline p-4">
          <RunChoices {...props} />
          <TaskSwitches {...props} />
          <ToolChoices {...props} />
        </div>
      )}
    </section>
  );
}

/**
 * A select reports a plain string, so both selects turn it back into a known value. The effort is
 * looked up in its list and becomes undefined if it isn't there. For the isolation, whatever isn't
 * "direct" becomes "worktree".
 */
function RunChoices({ slug, value, prompt, onChange }: TaskDefaultsBoxProps) {
  // Until the branches arrive, the field gets an empty list and no current branch, and the rest of
  // the group can already be used.
  const branches = rpc.project.branches.useQuery({ slug }).data;
  return (
    <div className="grid gap-4 sm:grid-cols-2">
      <Field label="Effort Level">
        <Select
          value={value.effort}
          onChange={({ target }) =>
            onChange({ effort: effortChoices.find((choice) => choice.value === target.value)?.value })
          }
        >
          {optionsOf(effortChoices)}
        </Select>
      </Field>
      <BaseBranchField
        branches={branches?.branches ?? []}
        current={branches?.checkedOut}
        value={value.baseRef}
        onChange={(baseRef) => onChange({ baseRef })}
      />
      <RepoPicker
        slug={slug}
        value={value.repos}
        prompt={prompt}
        onChange={(repos) => onChange({ repos })}
        className="col-span-full"
      />
      <Field label="Isolation">
        <Select
          value={value.isolation}
          onChange={({ target }) =>
            onChange({ isolation: target.value === "direct" ? "direct" : "worktree" })
          }
        >
          {optionsOf(isolationChoices)}
        </Select>
      </Field>
    </div>
  );
}

/**
 * Each switch sends its own field alone, so turning one on never changes another here. The hints
 * of the first two show what is added to a title, such as "(1)" for the first task.
 */
function TaskSwitches({ value, onChange }: TaskDefaultsBoxProps) {
  return (
    <div className="grid gap-x-8 gap-y-3 sm:grid-cols-2">
      <Switch
        checked={value.numberPrefix}
        label="Number prefix"
        hint={<MonoText>(1) (2) (3) ...</MonoText>}
        onChange={(numberPrefix) => onChange({ numberPrefix })}
      />
      <Switch
        checked={value.timestampSuffix}
        label="Timestamp suffix"
        hint={<MonoText>— 2026-04-23 21:14</MonoText>}
        onChange={(timestampSuffix) => onChange({ timestampSuffix })}
      />
      <Switch
        checked={value.autoReview}
        label="Auto-review when idle"
        onChange={(autoReview) => onChange({ autoReview })}
      />
      <Switch
        checked={value.autoCommit}
        label="Auto-commit progress"
        onChange={(autoCommit) => onChange({ autoCommit })}
      />
      <Switch
        checked={value.skipPermissions}
        label="Skip permissions (YOLO)"
        onChange={(skipPermissions) => onChange({ skipPermissions })}
      />
    </div>
  );
}

function ToolChoices({ slug, value, onChange }: TaskDefaultsBoxProps) {
  // Closing and opening the box mounts this query again. Skills younger than `SKILLS_FRESH_MS` are
  // then taken from the cache without another request. The queries below set no such time and
  // follow the client's defaults.
  const skills = rpc.board.listAvailableSkills.useQuery({ slug }, { staleTime: SKILLS_FRESH_MS });
  // This query and the next are handed to their lists whole, so those can show loading and errors
  // themselves. The skills picker takes the data, the loading state and the error one by one.
  const commands = rpc.board.listAvailableCommands.useQuery({ slug });
  const mcps = rpc.board.listAvailableMcps.useQuery({ slug });
  // The keywords are left out until the project has loaded. They get the slug and no `onChange`,
  // because they are the project's own and not a default for these tasks.
  const project = rpc.project.get.useQuery({ slug }).data;
  const [skillSearch, setSkillSearch] = useState("");
  // `skills` may be unset, unlike `preCommands` and `mcps`, which are read directly. An unset
  // value counts as 0 selected, and the first toggle starts from an empty list. The value stays
  // unset until then, since nothing is sent on drawing.
  const chosenSkills = value.skills ?? [];
  return (
    <>
      <ChoiceSection title="Skills" count={chosenSkills.length} tone="accent">
        <SkillsPicker
          skills={skills.data ?? []}
          loading={skills.isPending}
          error={skills.error}
          search={skillSearch}
          onSearchChange={setSkillSearch}
          isSelected={(id) => chosenSkills.includes(id)}
          toggle={(id) => onChange({ skills: toggled(chosenSkills, id) })}
        />
      </ChoiceSection>
      <ChoiceSection
        title="Pre-commands"
        count={value.preCommands.length}
        tone="running"
        note="Run before the prompt on every extracted task"
      >
        <PreCommandList
          query={commands}
          chosen={value.preCommands}
          onChange={(preCommands) => onChange({ preCommands })}
        />
      </ChoiceSection>
      <ChoiceSection
        title="MCP Servers"
        count={value.mcps.length}
        tone="done"
        note="Prefer for every extracted task"
      >
        <McpServerList query={mcps} chosen={value.mcps} onChange={(chosen) => onChange({ mcps: chosen })} />
      </ChoiceSection>
      {project && <ProjectKeywords slug={slug} keywords={project.context7Keywords} />}
    </>
  );
}

interface ChoiceSectionProps {
  title: string;
  /**
   * Passed in by the caller, because the section can't tell from its children how many entries are
   * chosen.
   */
  count: number;
  tone: Tone;
  note?: string;
  children: ReactNode;
}

/** A long list scrolls by itself, so that the next section stays within reach. */
function ChoiceSection({ title, count, tone, note, children }: ChoiceSectionProps) {
  // Ties the section to its heading for screen readers. A fixed id would clash, as several of
  // these sections are on the page at once.
  const id = useId();
  // The scrolling box cuts off what reaches past its edge. Its small padding leaves room for
  // outlines around the controls, and the equal negative margin keeps the content in line with the
  // heading.
  return (
    <section aria-labelledby={id} className="border-t border-hairline pt-4">
      <div className="mb-2 flex flex-wrap items-center gap-x-2 gap-y-1">
        <h4 id={id} className="font-medium">
          {title}
        </h4>
        <Badge tone={tone}>{`${count} selected`}</Badge>
        {note && <span className="text-label text-faint">{note}</span>}
      </div>
      <div className="-m-0.5 max-h-72 overflow-y-auto p-0.5">{children}</div>
    </section>
  );
}
