/*
 * Switches between picking a known project and creating one, depending on whether the form has a
 * newProject. The form belongs to the parent: both ways end in a partial change from withProject,
 * and even the name and folder being typed are kept in the form. Creating has to wait for the
 * server, so its result goes through awaitChange, while everything else goes through change.
 */
import { Button } from "../../../kit/button.js";
import { errorSentence } from "../../../kit/error-sentence.js";
import { Field } from "../../../kit/field.js";
import { Input } from "../../../kit/input.js";
import { LinkButton } from "../../../kit/link-button.js";
import { longCall, type RpcOutputs, rpc } from "../../../kit/rpc.js";
import { SearchableSelect } from "../../../kit/searchable-select.js";
import { optionsOf, Select } from "../../../kit/select.js";
import { showToast, withdrawToast } from "../../../kit/toast-store.js";
import { useAction } from "../../../kit/use-action.js";
import { type ConvertForm, withProject } from "./convert-form.js";

/** If there are more projects than this, the field has a search. */
const MAX_PLAIN_PROJECTS = 5;

interface ProjectChoiceProps {
  form: ConvertForm;
  change: (change: Partial<ConvertForm>) => void;
  /**
   * Call this before waiting for something. The returned function then makes a change, but keeps what the user has
   * changed in the meantime.
   */
  awaitChange: () => (change: Partial<ConvertForm>) => unknown;
  projects: { data: RpcOutputs["project"]["list"] | undefined; isPending: boolean };
}

/** Lets the user choose the project whose board gets the card. */
export function ProjectChoice({ form, change, awaitChange, projects }: ProjectChoiceProps) {
  // The switch changes only newProject and leaves the project out of its change. Going back to the
  // existing projects sets null, which drops the typed name and folder, so the next switch starts
  // with empty ones.
  const { newProject } = form;
  return (
    <div className="relative">
      <LinkButton
        className="absolute top-0 right-0"
        onClick={() => change({ newProject: newProject ? null : { name: "", folder: "" } })}
      >
        {newProject ? "Pick an existing one" : "New project…"}
      </LinkButton>
      {newProject ? (
        <NewProject value={newProject} change={change} awaitChange={awaitChange} />
      ) : (
        <Field label="Project">
          <KnownProjects
            value={form.project}
            projects={projects}
            onChange={(id) => change(withProject(id))}
          />
        </Field>
      )}
    </div>
  );
}

interface KnownProjectsProps extends Pick<ProjectChoiceProps, "projects"> {
  value: string | null;
  onChange: (id: string | null) => void;
}

/**
 * Until the list has arrived, data falls back to an empty array, so the plain select comes first,
 * with only its prompt. With five projects it stays; with six the search takes its place.
 */
function KnownProjects({ value, projects: { data = [], isPending }, onChange }: KnownProjectsProps) {
  const options = data.map(({ id, name }) => ({ value: id, label: name }));
  if (options.length > MAX_PLAIN_PROJECTS) {
    return (
      <SearchableSelect
        value={value}
        options={options}
        placeholder="Search projects…"
        emptyLabel="No projects"
        loading={isPending}
        onChange={onChange}
      />
    );
  }
  // The value of a select is a string, so the prompt has an empty one, which is turned back into
  // null for the form.
  return (
    <Select value={value ?? ""} onChange={({ target }) => onChange(target.value || null)}>
      {optionsOf([{ value: "", label: "Pick a project…" }, ...options])}
    </Select>
  );
}

/** Identifies the notice that a project couldn't be created, so that it can be removed once that has worked. */
const ADDING = "inbox project";

interface NewProjectProps extends Pick<ProjectChoiceProps, "change" | "awaitChange"> {
  value: NonNullable<ConvertForm["newProject"]>;
}

/**
 * Each keystroke replaces newProject as a whole. The handlers therefore spread the current value
 * first, otherwise typing a name would lose the folder and the other way round.
 */
function NewProject({ value, change, awaitChange }: NewProjectProps) {
  const { name, folder } = value;
  const cache = rpc.useUtils();
  const add = useAction(rpc.project.add, {
    trpc: longCall,
    // Removes the notice of an earlier failed attempt, then waits until the project list has been
    // invalidated before it reports success.
    onDone: async (project) => {
      withdrawToast(ADDING);
      await cache.project.list.invalidate();
      showToast(`Created ${project.name}.`, "success");
    },
    // The key must be the one that onDone withdraws, otherwise this sticky notice would still be
    // there after a later attempt has worked.
    onFailed: (error) =>
      showToast(`Could not create the project: ${errorSentence(error)}`, "error", {
        sticky: true,
        key: ADDING,
      }),
  });
  return (
    <div className="flex flex-col gap-2">
      <Field
        label="Project"
        hint={
          folder.trim()
            ? "Tasks here will run against that folder."
            : "Without a folder this is a browse-only project: you can write and keep tasks in it, but not start one, because there is no codebase to run against."
        }
      >
        <Input
          autoFocus
          placeholder="Project name"
          value={name}
          onChange={({ target }) => change({ newProject: { ...value, name: target.value } })}
        />
      </Field>
      <Input
        aria-label="Folder"
        placeholder="/Users/you/Sites/client-site (optional)"
        value={folder}
        onChange={({ target }) => change({ newProject: { ...value, folder: target.value } })}
      />
      <Button
        type="button"
        size="sm"
        className="self-start"
        disabled={!name.trim() || add.isBusy}
        onClick={() => {
          // Must be taken before the call starts, because the user may edit the form while the
          // project is being created. The folder may be empty, but the button stays disabled for a
          // name of only spaces.
          const choose = awaitChange();
          add.run({ repoPath: folder.trim(), name: name.trim() }, ({ id }) => choose(withProject(id)));
        }}
      >
        {add.isBusy ? "Creating…" : "Create project"}
      </Button>
    </div>
  );
}
