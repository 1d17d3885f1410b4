/*
 * Draws the form for a new project: its name, its group in the sidebar and, if the cloud is on,
 * whether it is synced. The values come from the draft, and each edit goes back through change.
 * Creating a group is different, because it is sent to the server at once and doesn't wait for the
 * project to be submitted.
 */
import { useId } from "react";
import { slugOfName } from "../../../common/slug.js";
import { Button } from "../../kit/button.js";
import { promptDialog } from "../../kit/dialog-queue.js";
import { errorSentence } from "../../kit/error-sentence.js";
import { Failure } from "../../kit/failure.js";
import { Field } from "../../kit/field.js";
import { Input } from "../../kit/input.js";
import { rpc, server } from "../../kit/rpc.js";
import { SearchableSelect } from "../../kit/searchable-select.js";
import { TickBox } from "../../kit/tick-box.js";
import { folderName } from "./files-choice.js";
import { groupOptions } from "./sidebar-groups.js";
import type { BrainStep } from "./use-brain-step.js";

export function CreateView({ state }: { state: BrainStep }) {
  // The input shows draft.name, while the message about a taken name uses name. If an existing
  // folder was chosen, its last path part is the placeholder, for example "shop" for /work/shop.
  const { draft, change, files, isCloudOn, name, isNameTaken, teamFailure } = state;
  const syncId = useId();
  return (
    <div className="flex flex-col gap-4">
      <Field
        label="Name"
        error={
          isNameTaken && `A team project named ${slugOfName(name)} exists. Join it, or choose another name.`
        }
      >
        <Input
          value={draft.name}
          placeholder={files?.kind === "existing" ? folderName(files.path) : undefined}
          onChange={({ target }) => change({ name: target.value })}
          onKeyDown={(event) => {
            // Enter also confirms a word in an input method, so a press during composition must
            // not submit. canSubmit is checked here because the key doesn't go through a button
            // that could be disabled.
            if (event.key === "Enter" && !event.nativeEvent.isComposing && state.canSubmit) state.submit();
          }}
        />
      </Field>
      <GroupField groupId={draft.groupId} onChange={(groupId) => change({ groupId })} />
      {isCloudOn && (
        <div>
          <div className="flex items-start gap-2">
            <TickBox
              id={syncId}
              checked={draft.cloudSync}
              onChange={({ target }) => change({ cloudSync: target.checked })}
              className="mt-0.5"
            />
            <label htmlFor={syncId} className="cursor-pointer">
              Sync this project to Voxbury so teammates see its board
            </label>
          </div>
          {draft.cloudSync && teamFailure && (
            <Failure className="mt-1.5">{`Could not load team projects: ${teamFailure.replace(/\.$/, "")}. Turn off "Sync this project to Voxbury" to add it on this machine only, or close and try again.`}</Failure>
          )}
        </div>
      )}
    </div>
  );
}

interface GroupFieldProps {
  /**
   * Null means the root, outside any group.
   */
  groupId: string | null;
  onChange: (groupId: string | null) => void;
}

/** Lets the user choose or create the group that the project gets in the sidebar. */
function GroupField({ groupId, onChange }: GroupFieldProps) {
  const cache = rpc.useUtils();
  const groups = rpc.project.listFolders.useQuery();
  const options = groupOptions(groups.data ?? []);
  // Undefined at the root, but also while the groups are loading. Only the dialog's wording
  // depends on it, because the parent of a new group is taken from groupId.
  const chosen = options.find(({ value }) => value === groupId);
  const create = async () => {
    await promptDialog(chosen ? `New group inside "${chosen.label}"` : "New group name (at root)", {
      title: "New group",
      confirmLabel: "Create",
      async tryAnswer(name) {
        // The new group goes inside the one now selected, or at the root if groupId is null. The
        // selection moves to it only after the server has answered, because the id comes from
        // there and a failure must leave the old selection in place.
        const { id } = await server.project.createFolder.mutate({ name, parentId: groupId });
        onChange(id);
      },
    });
    // The options come from this query, so without reading it again the newly selected id would
    // have no matching option to show.
    await cache.project.listFolders.invalidate();
  };
  return (
    <Field label="Sidebar group" error={groups.error && errorSentence(groups.error)}>
      <div className="flex items-center gap-2">
        <SearchableSelect
          value={groupId}
          options={options}
          placeholder="Root (no group)"
          emptyLabel="No matching group"
          loading={groups.isPending}
          onChange={(value) => onChange(value || null)}
        />
        <Button type="button" onClick={() => void create()}>
          + Group
        </Button>
      </div>
    </Field>
  );
}
