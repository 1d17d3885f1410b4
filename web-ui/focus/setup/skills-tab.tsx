/*
 * Lets the user choose the skills that a session is primed with, grouped by source. The skills are
 * read for the session's folder, and the selection itself stays in the session record as a flat
 * list of ids. A row computes the complete new list from the current one, and the tab hands it to
 * chooseSetup. Selected ids that the read didn't return are listed first, so they can still be
 * removed.
 */
import type { FocusSession } from "../../../common/records/focus-session.js";
import { Failure } from "../../kit/failure.js";
import { HelpTip } from "../../kit/help-tip.js";
import { Icon } from "../../kit/icon.js";
import { Spinner } from "../../kit/loading.js";
import { useReadFailure } from "../../kit/read-failure.js";
import { rpc } from "../../kit/rpc.js";
import { toggled } from "../../kit/toggled.js";
import { type GroupedSkill, groupSkillsBySource } from "../model/skill-groups.js";
import { chooseSetup } from "../session/setup-changes.js";
import { NotFoundRows } from "./not-found-rows.js";
import { TickRow } from "./tick-row.js";
import { untilRead } from "./until-read.js";

interface SkillsTabProps {
  session: FocusSession;
  /**
   * The labels of the open groups. The form owns this set, because the tab is unmounted when
   * another one is chosen and would forget it.
   */
  openGroups: ReadonlySet<string>;
  /**
   * Receives the complete new set, not just the label that changed.
   */
  onOpenGroups: (labels: ReadonlySet<string>) => void;
}

export function SkillsTab({ session, openGroups, onOpenGroups }: SkillsTabProps) {
  // An empty folder is sent as undefined, so the query gets no dir at all.
  const query = rpc.focus.listSkills.useQuery({ dir: session.workingProjectDir || undefined }, untilRead);
  const failure = useReadFailure(query);
  const groups = groupSkillsBySource(query.data ?? []);
  // Empty until the skills are read.
  const known = new Set(query.data?.map(({ id }) => id));
  // Wait for the data before calling a skill missing, or every selected skill would be listed as
  // not found during loading. With "a" and "b" selected and only "a" read, this is ["b"].
  const missing = query.data ? session.skills.filter((id) => !known.has(id)) : [];
  return (
    <section className="flex flex-col gap-2">
      <h3 className="flex items-center gap-1.5 text-label font-medium text-muted">
        Skills
        <HelpTip text="Skills to prime this session with. After spawn, the session receives a message asking it to load the ones you select. They're discovered from the working project directory and every parent folder — the same way Claude finds them." />
      </h3>
      <Failure>{failure}</Failure>
      {!query.data && !failure && <Spinner />}
      {query.data && groups.length === 0 && (
        <p className="text-muted">
          No skills found. Set a working project directory whose tree (or a parent) has a{" "}
          <code className="font-mono">.claude/skills</code> folder.
        </p>
      )}
      {groups.length + missing.length > 0 && (
        <div className="max-h-[55vh] overflow-y-auto rounded-card border border-hairline p-1">
          <NotFoundRows
            names={missing}
            onRemove={(id) => chooseSetup(session.id, { skills: toggled(session.skills, id) })}
          />
          {groups.map((group) => (
            <SkillGroupRow
              key={group.label}
              group={group}
              chosen={session.skills}
              isOpen={openGroups.has(group.label)}
              onToggle={() => onOpenGroups(new Set(toggled([...openGroups], group.label)))}
              onChange={(skills) => chooseSetup(session.id, { skills })}
            />
          ))}
        </div>
      )}
    </section>
  );
}

interface SkillGroupRowProps {
  /**
   * The label also serves as the React key and as the entry in openGroups, so it has to be unique
   * among the groups.
   */
  group: { label: string; skills: GroupedSkill[] };
  /** The ids of all selected skills, in any group. */
  chosen: readonly string[];
  isOpen: boolean;
  onToggle: () => void;
  /**
   * Receives the ids selected in all groups, because the result replaces session.skills. Passing
   * only this group's ids would deselect the others.
   */
  onChange: (chosen: string[]) => void;
}

function SkillGroupRow({ group, chosen, isOpen, onToggle, onChange }: SkillGroupRowProps) {
  const { label, skills } = group;
  // Counts within this group only: if "a" and "x" are chosen and the group has "a" and "b", it
  // shows "1 selected". The count stays visible when the group is closed.
  const count = skills.filter(({ id }) => chosen.includes(id)).length;
  return (
    <div>
      <button
        type="button"
        aria-expanded={isOpen}
        onClick={onToggle}
        className="focus-inset flex h-8 w-full items-center gap-2 rounded-control px-2 text-left transition-colors hover:bg-surface-2"
      >
        <Icon name={isOpen ? "chevron-down" : "chevron-right"} className="size-3 text-faint" />
        <span className="min-w-0 flex-1 truncate font-medium">{label}</span>
        {count > 0 && <span className="digits text-label text-accent">{count} selected</span>}
      </button>
      {isOpen && (
        <div className="pb-1 pl-5">
          {skills.map(({ id, description }) => (
            <TickRow
              key={id}
              title={description ?? undefined}
              isTicked={chosen.includes(id)}
              onToggle={() => onChange(toggled(chosen, id))}
            >
              <span className="min-w-0 truncate">{id}</span>
            </TickRow>
          ))}
        </div>
      )}
    </div>
  );
}
