/*
 * Offers three stage selects and a field for the default due days, each of which saves on its own.
 * The selects share one query for the stages of the linked Teamwork project. A choice travels as a
 * string id, is looked up in that list and reaches the project change as the stage's id and name.
 * The due days are kept as typed text until the field loses focus, and only then checked and
 * saved.
 */
import { skipToken } from "@tanstack/react-query";
import { useState } from "react";
import { errorSentence } from "../../kit/error-sentence.js";
import { Failure } from "../../kit/failure.js";
import { Field } from "../../kit/field.js";
import { useSavedChoice } from "../../kit/forms/saved-choice.js";
import { Input } from "../../kit/input.js";
import { emptyListText } from "../../kit/read-failure.js";
import { type RpcOutputs, rpc } from "../../kit/rpc.js";
import { SearchableSelect } from "../../kit/searchable-select.js";
import type { ProjectChange } from "../../shell/saved-settings.js";
import type { ProjectGroupProps } from "./groups.js";
import { useProjectChange } from "./project-changes.js";
import { TeamworkGroup, withStored } from "./teamwork-group.js";

/**
 * Shown if the project has no value of its own, and also used in place of typed text that isn't a
 * whole number.
 */
const DEFAULT_DUE_DAYS = 14;
/**
 * Larger numbers are lowered to this limit, because the input's own maximum doesn't stop the user
 * from typing them.
 */
const MAX_DUE_DAYS = 365;

type Stage = RpcOutputs["teamwork"]["listProjectStages"][number];

/** Sets which Teamwork stage a project's tasks get when they are created and when their cards move on the board. */
export function TeamworkStages({ project }: ProjectGroupProps) {
  const { teamworkProjectId: projectId } = project;
  const query = rpc.teamwork.listProjectStages.useQuery(projectId ? { projectId } : skipToken);
  const change = useProjectChange(project);
  // Spread into all three stage fields, so they show the same list and loading state.
  const stages = {
    stages: query.data,
    isPending: query.isPending,
    noMatchLabel: emptyListText(query, "No matches"),
  };
  return (
    <TeamworkGroup label="Stages">
      <StageField
        {...stages}
        label="Default workflow stage"
        hint="Where new tasks land"
        emptyLabel="— Default (Open) —"
        id={project.teamworkDefaultStageId}
        name={project.teamworkDefaultStageName}
        onSave={(stage) =>
          change({
            teamworkDefaultStageId: stage?.stageId ?? null,
            teamworkDefaultStageName: stage?.name ?? null,
            teamworkDefaultWorkflowId: stage?.workflowId ?? null,
          })
        }
      />
      {query.data?.length === 0 && (
        <p className="text-muted">This project isn't linked to a workflow — no stages to pick.</p>
      )}
      <Failure>{query.error && errorSentence(query.error)}</Failure>
      <StageField
        {...stages}
        label="In-progress stage"
        hint="When a card leaves Backlog"
        emptyLabel="— No move —"
        id={project.teamworkInProgressStageId}
        name={project.teamworkInProgressStageName}
        onSave={(stage) =>
          change({
            teamworkInProgressStageId: stage?.stageId ?? null,
            teamworkInProgressStageName: stage?.name ?? null,
          })
        }
      />
      <StageField
        {...stages}
        label="Done stage"
        hint="When a card lands in Done"
        emptyLabel="— Found by name —"
        id={project.teamworkDoneStageId}
        name={project.teamworkDoneStageName}
        onSave={(stage) =>
          change({ teamworkDoneStageId: stage?.stageId ?? null, teamworkDoneStageName: stage?.name ?? null })
        }
      />
      <DueDays stored={project.teamworkDefaultDueDays ?? DEFAULT_DUE_DAYS} onSave={change} />
    </TeamworkGroup>
  );
}

interface StageFieldProps {
  label: string;
  hint: string;
  emptyLabel: string;
  /**
   * Undefined until the query has data, unlike an empty list, which means that the project has no
   * stages.
   */
  stages: readonly Stage[] | undefined;
  isPending: boolean;
  noMatchLabel: string;
  id: number | undefined;
  name: string | undefined;
  /**
   * Gets the whole stage, not just its id, because the callers store its name too, and the default
   * stage also its workflow id.
   */
  onSave: (stage: Stage | null) => Promise<unknown>;
}

function StageField(props: StageFieldProps) {
  const { label, hint, emptyLabel, stages, isPending, noMatchLabel, id, name, onSave } = props;
  // A null choice matches no stage, so it reaches `onSave` as null, and the caller then clears the
  // stored fields.
  const saved = useSavedChoice((choice: string | null) =>
    onSave(stages?.find(({ stageId }) => String(stageId) === choice) ?? null),
  );
  // Stays undefined until the stages load. `withStored` then offers just the stored stage, so the
  // select can already show its name.
  const options = stages?.map((stage) => ({ value: String(stage.stageId), label: stage.name }));
  return (
    <Field label={label} hint={hint} error={saved.error}>
      <SearchableSelect
        value={id ? String(id) : null}
        options={withStored(options, id, name)}
        placeholder={emptyLabel}
        emptyLabel={noMatchLabel}
        loading={isPending}
        disabled={saved.isSaving}
        onChange={saved.choose}
      />
    </Field>
  );
}

/**
 * Saves on blur, not on each key press, so typing "30" doesn't first save 3.
 */
function DueDays({
  stored,
  onSave,
}: {
  stored: number;
  onSave: (change: ProjectChange) => Promise<unknown>;
}) {
  // Null means that no edit is under way and the stored number is shown. An emptied field is an
  // empty string, so it stays empty while the user types.
  const [typed, setTyped] = useState<string | null>(null);
  const saved = useSavedChoice((teamworkDefaultDueDays: number) => onSave({ teamworkDefaultDueDays }));
  const leave = () => {
    if (typed === null) return;
    // Accepts digits only: "0" stays 0 and "400" becomes 365, while an empty field, "-3" or "2.5"
    // gives 14.
    const days = /^\d+$/.test(typed.trim()) ? Math.min(MAX_DUE_DAYS, Number(typed)) : DEFAULT_DUE_DAYS;
    // Leaving the field with the number unchanged saves nothing.
    if (days !== stored) saved.choose(days);
    // Ends the edit, so the field follows the stored value again and text that was replaced or
    // lowered doesn't linger.
    setTyped(null);
  };
  return (
    <Field label="Default due in (days from creation)" error={saved.error}>
      <Input
        type="number"
        min={0}
        max={MAX_DUE_DAYS}
        value={typed ?? stored}
        onChange={({ target }) => setTyped(target.value)}
        onBlur={leave}
      />
    </Field>
  );
}
