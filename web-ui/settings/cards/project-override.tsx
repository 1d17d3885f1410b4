/*
 * Edits the card defaults of one project, which take the place of the global ones for its new
 * cards. `ProjectOverride` loads the projects and remembers the chosen one, and `OverrideForm`
 * keeps a separate draft for each project id. Saving and clearing go through the same `updateMeta`
 * mutation, which refreshes the cached projects before it settles. The form then starts from the
 * refreshed record.
 */
import { useIsMutating } from "@tanstack/react-query";
import { type CompleteCardDefaults, mergeCardDefaults } from "../../../common/card-defaults.js";
import type { CardDefaults } from "../../../common/records/project.js";
import { Button } from "../../kit/button.js";
import { errorSentence } from "../../kit/error-sentence.js";
import { Field } from "../../kit/field.js";
import { CardDefaultsFields } from "../../kit/forms/card-defaults-fields.js";
import { DraftKind } from "../../kit/forms/drafts.js";
import { UnsavedMark } from "../../kit/forms/unsaved-mark.js";
import { useDraft } from "../../kit/forms/use-draft.js";
import { type RpcOutputs, rpc } from "../../kit/rpc.js";
import { Select } from "../../kit/select.js";
import { Switch } from "../../kit/switch.js";
import { showToast } from "../../kit/toast-store.js";
import { ReadState } from "../../shell/read-state.js";
import { BaseBranches } from "../project/base-branches.js";
import { defaultsToSave } from "./stored-defaults.js";

type Project = RpcOutputs["project"]["list"][number];

/** Unsaved overrides, by project id. */
const overrideDrafts = new DraftKind<CompleteCardDefaults & { isOn: boolean }>("card-defaults-override");
/**
 * The project that is shown. Stored like an unsaved edit, so that it is still chosen when the user returns to this tab.
 * Closing the settings doesn't ask about it.
 */
const chosenProjects = new DraftKind<{ id: string | null }>("card-defaults-project");
/**
 * Used as `isUsed` for the chosen project, which is a mere choice and holds no work that could be
 * lost.
 */
const never = () => false;

interface ProjectOverrideProps {
  global: CardDefaults | undefined;
}

export function ProjectOverride({ global }: ProjectOverrideProps) {
  const projects = rpc.project.list.useQuery();
  const choice = useDraft(chosenProjects, "", { id: null }, { isUsed: never });
  return (
    <ReadState query={projects}>
      {(list) => {
        // Falls back to the first project if none was chosen yet or the chosen one is gone. With
        // projects a and b and a remembered c, a is shown. For an empty list this is undefined,
        // which disables the controls.
        const project = list.find(({ id }) => id === choice.value.id) ?? list[0];
        // The key gives each project its own instance of the form, so the pending state of one
        // project's mutation doesn't carry over to the next.
        return (
          <>
            <Field label="Project">
              <Select
                value={project?.id ?? ""}
                disabled={!project}
                onChange={({ target }) => choice.change({ id: target.value })}
              >
                {list.map(({ id, name }) => (
                  <option key={id} value={id}>
                    {name}
                  </option>
                ))}
              </Select>
            </Field>
            <OverrideForm key={project?.id} project={project} global={global} />
          </>
        );
      }}
    </ReadState>
  );
}

/** Identifies changes of a project's record, to find out whether one is being saved. */
const META_CHANGES = { mutationKey: [["project", "updateMeta"]] };

interface OverrideFormProps extends ProjectOverrideProps {
  /** The project whose defaults are edited. Undefined if there is none. */
  project: Project | undefined;
}

function OverrideForm({ project, global }: OverrideFormProps) {
  const cache = rpc.useUtils();
  const stored = project?.cardDefaults;
  const name = project?.id ?? "";
  // Without an override, the fields start from the global defaults. An empty object still counts
  // as an override, because `isOn` tests whether a record exists and not whether it has options.
  const shown = { ...mergeCardDefaults(stored, global), isOn: !!stored };
  // With the switch off, the edited fields are hidden and can't be saved, so such a draft isn't
  // reported as used.
  const form = useDraft(overrideDrafts, name, shown, { isUsed: ({ isOn }) => isOn === true });
  // Turning the switch off changes just the draft. A stored override stays in force until "Clear
  // override" removes it.
  const { isOn } = form.value;
  // The base branch above is stored in the same record, so its change must finish before this one starts.
  const isChanging = useIsMutating(META_CHANGES) > 0;
  const change = rpc.project.updateMeta.useMutation({
    // Waits for the new values. Otherwise the form would briefly show the old ones again.
    onSuccess: () => Promise.all([cache.project.list.invalidate(), cache.project.get.invalidate()]),
  });
  // Both buttons share one mutation, so its variables tell which was pressed: clearing sends null,
  // saving sends an object. This decides which button shows its progress.
  const isClearing = change.isPending && change.variables.cardDefaults === null;

  const save = async (slug: string) => {
    try {
      await form.save((_changes, _from, whole) => {
        // The draft also contains `isOn`, which is no card default. It isn't sent, because
        // `defaultsToSave` picks options by name. For a project without an override, `began` is
        // empty.
        const { value, began } = defaultsToSave(whole, stored);
        // The promise is returned so that the draft's save lasts as long as the request and sees
        // its failure.
        return change.mutateAsync({ slug, cardDefaults: value, began: { cardDefaults: began } });
      });
      showToast("Project card defaults saved", "success");
    } catch (error) {
      showToast(`Save failed: ${errorSentence(error)}`, "error");
    }
  };
  const clear = async (slug: string) => {
    try {
      await change.mutateAsync({ slug, cardDefaults: null });
      // Runs after the request has succeeded, so a failed clear leaves the user's edits in place.
      // By then the projects are refreshed, and the form falls back to the global defaults.
      form.discard();
      showToast("Project override cleared", "success");
    } catch (error) {
      showToast(`Clear failed: ${errorSentence(error)}`, "error");
    }
  };
  return (
    <>
      <Switch
        checked={isOn}
        disabled={!project}
        label="Use custom defaults for this project"
        onChange={(next) => form.change({ isOn: next })}
      />
      {isOn && <CardDefaultsFields value={form.value} onChange={form.change} />}
      {project && <BaseBranches project={project} />}
      <div className="flex flex-wrap items-center gap-3">
        <Button
          type="button"
          size="sm"
          disabled={!project || !isOn || isChanging}
          onClick={() => project && void save(project.id)}
        >
          {change.isPending && !isClearing ? "Saving…" : "Save override"}
        </Button>
        <Button
          type="button"
          size="sm"
          variant="ghost"
          disabled={!project || !stored || isChanging}
          onClick={() => project && void clear(project.id)}
        >
          {isClearing ? "Clearing…" : "Clear override"}
        </Button>
        {isOn && <UnsavedMark draft={form} />}
      </div>
    </>
  );
}
