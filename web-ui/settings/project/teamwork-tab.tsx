/*
 * Puts together a project's Teamwork settings: the main switch, the capabilities, the link to a
 * Teamwork project and what depends on that link. The switches and selects save separately, all
 * through the same kind of project change. What is rendered follows from the stored project: the
 * main switch reveals the rest, and the link together with the capability flags reveals people,
 * stages and the sync of existing cards. Choosing another project is the one change with side
 * effects, as it sets up a tasklist and clears the choices made for the former project.
 */
import { skipToken } from "@tanstack/react-query";
import { useState } from "react";
import { teamworkFlags } from "../../../common/teamwork-flags.js";
import { Button } from "../../kit/button.js";
import { errorSentence } from "../../kit/error-sentence.js";
import { Failure } from "../../kit/failure.js";
import { Field } from "../../kit/field.js";
import { useSavedChoice } from "../../kit/forms/saved-choice.js";
import { emptyListText } from "../../kit/read-failure.js";
import { rpc, server } from "../../kit/rpc.js";
import { SearchableSelect } from "../../kit/searchable-select.js";
import type { ProjectChange } from "../../shell/saved-settings.js";
import { SavedSwitch } from "../dialog/saved-switch.js";
import { AutoLogTimeSwitch } from "./auto-log-time-switch.js";
import type { ProjectGroupProps } from "./groups.js";
import { useProjectChange } from "./project-changes.js";
import { SyncCardsToTeamworkDialog } from "./sync-cards-dialog.js";
import { TeamworkGroup, withStored } from "./teamwork-group.js";
import { TeamworkPeople } from "./teamwork-people.js";
import { TeamworkStages } from "./teamwork-stages.js";

interface TeamworkTabProps extends ProjectGroupProps {
  slug: string;
}

/** The project's settings for Teamwork. */
export function TeamworkTab({ project, slug }: TeamworkTabProps) {
  const change = useProjectChange(project);
  // The switches show these derived flags, not the project's raw fields. Each one saves only its
  // own field, so turning the main switch off hides the other settings without sending any change
  // to them.
  const flags = teamworkFlags(project);
  // The assignees and stages are fetched by project id and the sync needs a project to create
  // tasks in, so all three stay hidden until one is linked.
  const isLinked = Boolean(project.teamworkProjectId);
  return (
    <div className="flex flex-col gap-6">
      <SavedSwitch
        label="Teamwork enabled for this project"
        checked={flags.enabled}
        onSave={(teamworkEnabled) => change({ teamworkEnabled })}
      />
      {flags.enabled && (
        <>
          <TeamworkGroup label="Capabilities">
            <SavedSwitch
              label="Assignees"
              checked={flags.assignees}
              onSave={(teamworkAssigneesEnabled) => change({ teamworkAssigneesEnabled })}
            />
            <SavedSwitch
              label="Time logging"
              checked={flags.timeLogging}
              onSave={(teamworkTimeLoggingEnabled) => change({ teamworkTimeLoggingEnabled })}
            />
            {flags.timeLogging && (
              <div className="pl-12">
                <AutoLogTimeSwitch slug={slug} />
              </div>
            )}
            <SavedSwitch
              label="Stage / workflow sync"
              checked={flags.stageSync}
              onSave={(teamworkStageSyncEnabled) => change({ teamworkStageSyncEnabled })}
            />
            <SavedSwitch
              label="Auto-create tasks on card creation"
              checked={flags.autoCreateTasks}
              onSave={(teamworkAutoCreateTasksEnabled) => change({ teamworkAutoCreateTasksEnabled })}
            />
          </TeamworkGroup>
          <TeamworkLink project={project} />
          {isLinked && flags.assignees && <TeamworkPeople project={project} />}
          {isLinked && flags.stageSync && <TeamworkStages project={project} />}
          {isLinked && <Backfill slug={slug} name={project.teamworkProjectName ?? "Teamwork project"} />}
        </>
      )}
    </div>
  );
}

/**
 * Removes the stages and people of the previous Teamwork project. They don't exist in the new one, so tasks couldn't be
 * created there.
 */
const OF_FORMER_PROJECT: ProjectChange = {
  teamworkDefaultWorkflowId: null,
  teamworkDefaultStageId: null,
  teamworkDefaultStageName: null,
  teamworkInProgressStageId: null,
  teamworkInProgressStageName: null,
  teamworkDoneStageId: null,
  teamworkDoneStageName: null,
  teamworkDefaultAssigneeId: null,
  teamworkDefaultAssigneeName: null,
  teamworkDefaultAssigneeIds: null,
  teamworkDefaultAssigneeNames: null,
  teamworkDoneAssigneeIds: null,
  teamworkDoneAssigneeNames: null,
};

/**
 * Handles two linked choices: the project, and the tasklist within it. The second select appears
 * only once a project is stored, since tasklists are listed per project.
 */
function TeamworkLink({ project }: ProjectGroupProps) {
  const change = useProjectChange(project);
  const { teamworkProjectId: projectId, teamworkTasklistId: tasklistId } = project;
  const projects = rpc.teamwork.listProjects.useQuery();
  // Keyed by the stored project id, so linking another project loads that project's tasklists.
  const tasklists = rpc.teamwork.listTasklists.useQuery(projectId ? { projectId } : skipToken);
  // Goes from 12 to 30, for example, by getting the inbox of 30 and then saving 30, its inbox and
  // the cleared stages and people. Clearing the select skips the inbox and saves null for
  // everything.
  const link = useSavedChoice(async (choice: string | null) => {
    const chosen = projects.data?.find(({ id }) => String(id) === choice);
    // Picking the linked project again must stop here, or its stages, people and tasklist would be
    // reset. This also covers clearing a select that has no project, where both sides are
    // undefined.
    if (chosen?.id === projectId) return;
    // Runs before the save, so that the project and its tasklist can be stored together. If the
    // call fails, the error is swallowed and the project is linked without a tasklist, which the
    // user can still pick below.
    const inbox = chosen
      ? await server.teamwork.ensureInboxTasklist.mutate({ projectId: chosen.id }).catch(() => null)
      : null;
    // Sends everything as one change, so the new project id isn't sent apart from the clearing of
    // the old project's stages and people.
    await change({
      ...OF_FORMER_PROJECT,
      teamworkProjectId: chosen?.id ?? null,
      teamworkProjectName: chosen?.name ?? null,
      teamworkTasklistId: inbox?.id ?? null,
      teamworkTasklistName: inbox?.name ?? null,
    });
  });
  // Saves id and name together, because the name labels the select while the tasklists load or if
  // the list lacks this one. A null choice finds no tasklist and clears both.
  const list = useSavedChoice((choice: string | null) => {
    const chosen = tasklists.data?.find(({ id }) => String(id) === choice);
    return change({ teamworkTasklistId: chosen?.id ?? null, teamworkTasklistName: chosen?.name ?? null });
  });
  // Ids become strings because the select compares string values, which is also why choices are
  // looked up with `String(id)`.
  const options = projects.data?.map(({ id, name, company }) => ({
    value: String(id),
    label: name,
    secondary: company ?? undefined,
  }));
  // Only one message is shown, and a failure to list projects comes first. Failed saves don't
  // appear here, but at the field concerned.
  const failure = projects.error ?? tasklists.error;
  return (
    <TeamworkGroup label="Link">
      <Field label="Teamwork project" error={link.error}>
        <SearchableSelect
          value={projectId ? String(projectId) : null}
          options={withStored(options, projectId, project.teamworkProjectName)}
          placeholder="— Not linked —"
          searchPlaceholder="Search projects..."
          emptyLabel={emptyListText(projects, "No matches")}
          loading={projects.isPending}
          disabled={link.isSaving}
          onChange={link.choose}
        />
      </Field>
      {projectId && (
        <>
          <Field label="Default tasklist" hint="Where new and synced tasks land" error={list.error}>
            <SearchableSelect
              value={tasklistId ? String(tasklistId) : null}
              options={withStored(
                tasklists.data?.map(({ id, name }) => ({ value: String(id), label: name })),
                tasklistId,
                project.teamworkTasklistName,
              )}
              placeholder="— Pick a tasklist —"
              searchPlaceholder="Search tasklists..."
              emptyLabel={emptyListText(tasklists, "No matches")}
              loading={tasklists.isPending}
              disabled={list.isSaving}
              onChange={list.choose}
            />
          </Field>
          <p className="text-label text-faint">
            Inbox is auto-created when you first link a project. Pick a different one to send new tasks
            elsewhere.
          </p>
        </>
      )}
      <Failure>{failure && errorSentence(failure)}</Failure>
    </TeamworkGroup>
  );
}

function Backfill({ slug, name }: { slug: string; name: string }) {
  // The dialog is mounted only while this is true. Closing it discards its choices and progress,
  // so the next opening starts afresh with the pickers instead of the result of the last sync.
  const [isOpen, setOpen] = useState(false);
  return (
    <div className="flex flex-wrap items-center justify-between gap-3 border-t border-hairline pt-4">
      <p className="text-muted">Add the cards that are there already to this Teamwork project</p>
      <Button type="button" size="sm" onClick={() => setOpen(true)}>
        Sync existing cards
      </Button>
      {isOpen && (
        <SyncCardsToTeamworkDialog projectSlug={slug} projectName={name} onClose={() => setOpen(false)} />
      )}
    </div>
  );
}
