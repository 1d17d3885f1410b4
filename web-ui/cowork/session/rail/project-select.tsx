/*
 * Lets the user move an item to another project or to none. The choice is shown immediately from
 * local state, and the item's own project is shown again once that state is cleared.
 */
import { useState } from "react";
import { errorSentence } from "../../../kit/error-sentence.js";
import { Field } from "../../../kit/field.js";
import { rpc } from "../../../kit/rpc.js";
import { optionsOf, Select } from "../../../kit/select.js";
import { showToast } from "../../../kit/toast-store.js";
import { useAction } from "../../../kit/use-action.js";
import { type CoworkItem, refreshCowork, useCoworkProjects } from "../../../shell/cowork/cowork-items.js";

export function ProjectSelect({ item }: { item: CoworkItem }) {
  const projects = (useCoworkProjects().data ?? []).filter(({ archived }) => !archived);
  /** The project that the user has just chosen. Shown until the list of items contains the change. */
  const [wanted, setWanted] = useState<string | null>(null);
  const assign = useAction(rpc.coworker.assignItem, {
    onDone: refreshCowork,
    onFailed: (error) => {
      // Without this the select would keep showing a project that the item wasn't moved to.
      setWanted(null);
      showToast(errorSentence(error, "Could not move it"), "error");
    },
  });
  return (
    <Field label="Project">
      <Select
        value={wanted ?? item.projectId ?? ""}
        onChange={({ target }) => {
          // "No project" is stored as an empty string, which `??` keeps, so the old project
          // doesn't reappear. The server gets null for it.
          setWanted(target.value);
          assign.run({ id: item.id, projectId: target.value || null }, () => setWanted(null));
        }}
      >
        <option value="">No project</option>
        {optionsOf(projects.map(({ id, name }) => ({ value: id, label: name })))}
      </Select>
    </Field>
  );
}
