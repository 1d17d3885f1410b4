/*
 * Shows skills as tick boxes in titled groups, with a search field above them. The search text and
 * the selection belong to the parent: typing and ticking only call back, and the new state returns
 * through the props. On each render, the skills are filtered, then grouped, and each becomes a
 * row.
 */
import { useId } from "react";
import { Badge } from "../badge.js";
import { HelpTip } from "../help-tip.js";
import { Input } from "../input.js";
import { readFailureText } from "../read-failure.js";
import { TickBox } from "../tick-box.js";
import { filterSkills, groupSkills, type Skill } from "./skill-groups.js";

export interface SkillsPickerProps {
  skills: readonly Skill[];
  loading?: boolean;
  /** Why the skills couldn't be read. Only shown while `skills` is empty. */
  error?: unknown;
  search: string;
  onSearchChange: (text: string) => void;
  isSelected: (id: string) => boolean;
  toggle: (id: string) => void;
}

export function SkillsPicker(props: SkillsPickerProps) {
  const { skills, loading, error, search, onSearchChange, isSelected, toggle } = props;
  // This checks the unfiltered list, so a search without matches doesn't claim that nothing is
  // installed. Skills that are already there stay visible while `loading` or `error` is set.
  if (skills.length === 0) {
    return (
      <p className="text-muted">
        {loading ? (
          "Loading skills..."
        ) : error ? (
          readFailureText(error)
        ) : (
          <>
            No skills installed. Drop SKILL.md files in <code className="font-mono">~/.claude/skills/</code>{" "}
            or install a plugin.
          </>
        )}
      </p>
    );
  }
  // Filtering comes first, so that a group exists only if it has a match. Featured and sections
  // are therefore both empty exactly when nothing matches.
  const { featured, sections } = groupSkills(filterSkills(skills, search));
  // Call this through an arrow function, because `map(row)` would pass the index as `isFeatured`.
  const row = (skill: Skill, isFeatured = false) => (
    <SkillRow
      key={skill.id}
      skill={skill}
      isFeatured={isFeatured}
      isSelected={isSelected(skill.id)}
      onToggle={() => toggle(skill.id)}
    />
  );
  // Counts all skills, not the matches: with 40 skills and 3 matches it still says 40, so the
  // field's accessible name doesn't change while the user types.
  const placeholder = `Search ${skills.length} skills...`;
  return (
    <div className="flex flex-col gap-3">
      <Input
        type="search"
        value={search}
        placeholder={placeholder}
        aria-label={placeholder}
        onChange={(event) => onSearchChange(event.target.value)}
      />
      {featured.length + sections.length === 0 && (
        <p className="text-muted wrap-anywhere">{`No skills match "${search.trim()}".`}</p>
      )}
      {featured.length > 0 && (
        <SkillGroup title="Featured">{featured.map((skill) => row(skill, true))}</SkillGroup>
      )}
      {featured.length > 0 && sections.length > 0 && <hr className="border-hairline" />}
      {sections.map(({ title, skills: own }) => (
        <SkillGroup key={title} title={title}>
          {own.map((skill) => row(skill))}
        </SkillGroup>
      ))}
    </div>
  );
}

function SkillGroup({ title, children }: { title: string; children: React.ReactNode }) {
  // Generated, because several groups are on the page at once and each needs its own heading id.
  const id = useId();
  return (
    // biome-ignore lint/a11y/useSemanticElements: a grid can't position a legend.
    <div role="group" aria-labelledby={id}>
      <h4 id={id} className="mb-1 text-label font-medium text-faint">
        {title}
      </h4>
      <div className="grid gap-x-4 sm:grid-cols-2">{children}</div>
    </div>
  );
}

interface SkillRowProps {
  skill: Skill;
  /**
   * Leaves out the badge that names the plugin or, without one, the source.
   */
  isFeatured: boolean;
  isSelected: boolean;
  onToggle: () => void;
}

function SkillRow({ skill, isFeatured, isSelected, onToggle }: SkillRowProps) {
  const { name, source, plugin, description } = skill;
  // Links the tick box to the bubble of `HelpTip`. Without a description there is no bubble, so
  // the tick box must not refer to it.
  const tipId = useId();
  return (
    <div className="flex min-h-8 min-w-0 items-center gap-2">
      <label className="flex min-w-0 cursor-pointer items-center gap-2" title={name}>
        <TickBox
          checked={isSelected}
          onChange={onToggle}
          aria-describedby={description ? tipId : undefined}
        />
        <span className="truncate">{name}</span>
      </label>
      {!isFeatured && (
        <Badge title={plugin ? `Plugin: ${plugin}` : source} className="max-w-32 shrink">
          <span className="truncate">{plugin || source}</span>
        </Badge>
      )}
      {description && <HelpTip id={tipId} text={description} />}
    </div>
  );
}
