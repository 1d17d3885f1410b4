/*
 * Shows two multi-selects of project members and saves each change of either one together with the
 * people's names. Both fields draw on one member query, while the stored ids and names come from
 * the project. The stored names fill in for people whom the member list lacks, so a choice stays
 * readable while the list loads or after it fails. Each save also hands on, as `began`, the stored
 * values that it started from.
 */
import { skipToken } from "@tanstack/react-query";
import { errorSentence } from "../../kit/error-sentence.js";
import { Field } from "../../kit/field.js";
import { useSavedChoice } from "../../kit/forms/saved-choice.js";
import { MultiSelect } from "../../kit/multi-select.js";
import { emptyListText } from "../../kit/read-failure.js";
import { type RpcOutputs, rpc } from "../../kit/rpc.js";
import type { ProjectGroupProps } from "./groups.js";
import { useProjectChange } from "./project-changes.js";
import { TeamworkGroup } from "./teamwork-group.js";

/** Sets who a project's tasks are assigned to when they are created and when their cards are done. */
export function TeamworkPeople({ project }: ProjectGroupProps) {
  const change = useProjectChange(project);
  const { teamworkProjectId: projectId } = project;
  // Without a linked Teamwork project there is no id to ask for, and the skip token keeps the
  // query from running.
  const members = rpc.teamwork.listProjectUsers.useQuery(projectId ? { projectId } : skipToken);
  // The default assignees can be stored as a list or as a single id. A list that isn't empty wins;
  // saving writes the list form and sets the single one to null, so the two can't disagree
  // afterwards.
  const { teamworkDefaultAssigneeIds: several, teamworkDefaultAssigneeId: single } = project;
  const people = {
    members: members.data,
    isPending: members.isPending,
    noMatchLabel: emptyListText(members, "No matches."),
  };
  // Passed to the first field only, so that one failed member query isn't reported twice.
  const failure = members.error ? errorSentence(members.error) : null;
  return (
    <TeamworkGroup label="Assignees">
      <PeopleField
        {...people}
        label="Default assignees"
        hint="Co-assigned to every new task"
        emptyLabel="— No default —"
        failure={failure}
        ids={several?.length ? several : single ? [single] : []}
        names={several?.length ? project.teamworkDefaultAssigneeNames : [project.teamworkDefaultAssigneeName]}
        onSave={(teamworkDefaultAssigneeIds, teamworkDefaultAssigneeNames) =>
          change({
            teamworkDefaultAssigneeIds,
            teamworkDefaultAssigneeNames,
            teamworkDefaultAssigneeId: null,
            teamworkDefaultAssigneeName: null,
            began: {
              teamworkDefaultAssigneeIds: several,
              teamworkDefaultAssigneeNames: project.teamworkDefaultAssigneeNames,
              teamworkDefaultAssigneeId: single,
              teamworkDefaultAssigneeName: project.teamworkDefaultAssigneeName,
            },
          })
        }
      />
      <PeopleField
        {...people}
        label="Done assignees"
        hint="Reassigned when a card hits Done"
        emptyLabel="— No handoff —"
        failure={null}
        ids={project.teamworkDoneAssigneeIds ?? []}
        names={project.teamworkDoneAssigneeNames}
        onSave={(teamworkDoneAssigneeIds, teamworkDoneAssigneeNames) =>
          change({
            teamworkDoneAssigneeIds,
            teamworkDoneAssigneeNames,
            began: {
              teamworkDoneAssigneeIds: project.teamworkDoneAssigneeIds,
              teamworkDoneAssigneeNames: project.teamworkDoneAssigneeNames,
            },
          })
        }
      />
    </TeamworkGroup>
  );
}

interface PeopleFieldProps {
  label: string;
  hint: string;
  emptyLabel: string;
  failure: string | null;
  members: RpcOutputs["teamwork"]["listProjectUsers"] | undefined;
  isPending: boolean;
  noMatchLabel: string;
  /**
   * The order matters, because stored names are matched to ids by position.
   */
  ids: readonly number[];
  /** The names that were saved together with the ids. */
  names: readonly (string | undefined)[] | undefined;
  /** Both arguments are null if nobody is chosen. */
  onSave: (ids: number[] | null, names: string[] | null) => Promise<unknown>;
}

function PeopleField(props: PeopleFieldProps) {
  const {
    label,
    hint,
    emptyLabel,
    noMatchLabel,
    failure,
    members = [],
    isPending,
    ids,
    names,
    onSave,
  } = props;
  // Trusts the positions only if both lists are equally long. With ids 7 and 9 and the names "Ann"
  // and "Bo", id 9 gives "Bo"; with "Ann" alone, neither id gets a name, since it's unclear whose
  // it is.
  const storedName = (id: number) => (names?.length === ids.length ? names[ids.indexOf(id)] : undefined);
  const saved = useSavedChoice((values: string[]) => {
    const chosen = values.map(Number);
    // Prefers the current name from the member list to the stored one. An id with neither adds
    // nothing, so this list can be shorter than `chosen`, and `storedName` then ignores it after
    // the save.
    const known = chosen.flatMap(
      (id) => members.find((member) => member.id === id)?.name ?? storedName(id) ?? [],
    );
    return chosen.length > 0 ? onSave(chosen, known) : onSave(null, null);
  });
  // People who are chosen but not in the member list still need an option, or the select would
  // have no label for them. While the list loads, this covers everyone chosen.
  const unlisted = ids.filter((id) => !members.some((member) => member.id === id));
  return (
    <Field label={label} hint={hint} error={saved.error ?? failure}>
      <MultiSelect
        aria-label={label}
        values={ids.map(String)}
        options={[
          ...members.map(({ id, name, email }) => ({
            value: String(id),
            label: name || `User ${id}`,
            secondary: email ?? undefined,
          })),
          ...unlisted.map((id) => ({ value: String(id), label: storedName(id) || `User ${id}` })),
        ]}
        placeholder="Search project members..."
        emptyLabel={emptyLabel}
        noMatchLabel={noMatchLabel}
        loading={isPending}
        onChange={saved.choose}
      />
    </Field>
  );
}
