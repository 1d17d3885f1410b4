import { skipToken } from "@tanstack/react-query";
import { useEffect } from "react";
import { errorSentence } from "../../kit/error-sentence.js";
import { Failure } from "../../kit/failure.js";
import { Field } from "../../kit/field.js";
import { rpc } from "../../kit/rpc.js";
import { optionsOf, Select } from "../../kit/select.js";

const FRESH_MS = 300_000;

/** The project and task in Teamwork on which time is logged. */
export interface TeamworkTarget {
  projectId: number | null;
  tasklistId: number | null;
  /** "new" creates a task for the time, "none" logs it on the project itself. */
  task: number | "new" | "none";
}

/**
 * Selects the task that an earlier attempt has created before it failed, so that the next attempt doesn't create
 * another one.
 */
export function withMadeTask(
  teamworkTarget: TeamworkTarget,
  made: { id: number; projectId: number } | null | undefined,
): TeamworkTarget {
  const isThere = teamworkTarget.task === "new" && made?.projectId === teamworkTarget.projectId;
  return isThere && made ? { ...teamworkTarget, task: made.id } : teamworkTarget;
}

export interface TeamworkTargetTexts {
  project: (project: { name: string; company: string | null }) => string;
  chooseProject: string;
  tasklist: string;
  task: string;
  none: string;
  newTask: string;
}

interface TeamworkTargetFieldsProps {
  value: TeamworkTarget;
  onChange: (teamworkTarget: TeamworkTarget) => void;
  /** The value of `task` after the user has chosen another project or tasklist. */
  openTask: "new" | "none";
  texts: TeamworkTargetTexts;
}

/** Selects a project, and optionally one of its tasks. */
export function TeamworkTargetFields({ value, onChange, openTask, texts }: TeamworkTargetFieldsProps) {
  const { projectId, tasklistId, task } = value;
  const projects = rpc.teamwork.listProjects.useQuery(undefined, { staleTime: FRESH_MS });
  const { refetch } = projects;
  useEffect(() => {
    // Load the projects again when the user returns, because they may have corrected the API key in another window.
    const readAgain = () => void refetch();
    window.addEventListener("focus", readAgain);
    return () => window.removeEventListener("focus", readAgain);
  }, [refetch]);
  const tasklists = rpc.teamwork.listTasklists.useQuery(projectId === null ? skipToken : { projectId });
  const tasks = rpc.teamwork.listTasksInTasklist.useQuery(tasklistId === null ? skipToken : { tasklistId });
  const failure = projects.error ?? tasklists.error ?? tasks.error;
  const tasksToChoose =
    tasks.data?.map(({ id, title }) => ({ value: String(id), label: `#${id} ${title}` })) ?? [];
  if (typeof task === "number" && !tasksToChoose.some((option) => option.value === String(task))) {
    tasksToChoose.unshift({ value: String(task), label: `#${task}` });
  }
  return (
    <>
      <Field label="Project *">
        <Select
          value={projectId ?? ""}
          onChange={({ target }) =>
            onChange({ projectId: idOf(target.value), tasklistId: null, task: openTask })
          }
        >
          <option value="">{projects.isPending ? "Loading projects…" : texts.chooseProject}</option>
          {optionsOf(
            projects.data?.map((project) => ({ value: String(project.id), label: texts.project(project) })) ??
              [],
          )}
        </Select>
      </Field>
      <Field label={texts.tasklist}>
        <Select
          value={tasklistId ?? ""}
          disabled={projectId === null}
          onChange={({ target }) => onChange({ projectId, tasklistId: idOf(target.value), task: openTask })}
        >
          <option value="">{texts.none}</option>
          {optionsOf(tasklists.data?.map(({ id, name }) => ({ value: String(id), label: name })) ?? [])}
        </Select>
      </Field>
      <Field label={texts.task}>
        <Select
          value={task === "none" ? "" : String(task)}
          disabled={projectId === null}
          onChange={({ target }) =>
            onChange({
              projectId,
              tasklistId,
              task: target.value === "new" ? "new" : (idOf(target.value) ?? "none"),
            })
          }
        >
          <option value="">{texts.none}</option>
          <option value="new">{texts.newTask}</option>
          {optionsOf(tasksToChoose)}
        </Select>
      </Field>
      {failure && <Failure className="col-span-full text-label">{errorSentence(failure)}</Failure>}
    </>
  );
}

function idOf(value: string): number | null {
  return Number.parseInt(value, 10) || null;
}
