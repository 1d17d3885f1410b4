/*
 * Sums up the card's settings in one line or, once opened, shows the fields for editing them. The
 * values shown come from settings and branch, while edits go back to the parent as changes to the
 * form. Only the open state is kept here, so it starts closed whenever the component is mounted.
 */
import { useId, useState } from "react";
import type { CompleteCardDefaults } from "../../../../common/card-defaults.js";
import { modelLabel } from "../../../../common/claude-models.js";
import { Field } from "../../../kit/field.js";
import { CardDefaultsFields } from "../../../kit/forms/card-defaults-fields.js";
import { LinkButton } from "../../../kit/link-button.js";
import type { RpcOutputs } from "../../../kit/rpc.js";
import { SearchableSelect } from "../../../kit/searchable-select.js";
import type { ConvertForm } from "./convert-form.js";

interface TaskSettingsProps {
  form: ConvertForm;
  change: (change: Partial<ConvertForm>) => void;
  /**
   * The values to show. Edits are merged into form.settings instead, so this merge doesn't copy
   * every shown value into the form.
   */
  settings: CompleteCardDefaults;
  /**
   * If this is empty, it is left out of both the summary and the options.
   */
  branch: string;
  /**
   * Undefined counts as an empty list, which hides the branch field even if a branch is set.
   */
  branches: RpcOutputs["project"]["branches"]["branches"] | undefined;
}

/** Shows how the card's agent will work: in one line, until the user opens the settings. */
export function TaskSettings({ form, change, settings, branch, branches = [] }: TaskSettingsProps) {
  const [isOpen, setOpen] = useState(false);
  const labelId = useId();
  const { model, effort, isolation } = settings;
  // Parts that don't apply are falsy and filtered out before joining, so each part brings its own
  // separator. Without a model and with the branch main, the line starts with "CLI default" and
  // ends with "from main", plus the request to pick a project if there is none.
  const summary = [
    `${model ? modelLabel(model) : "CLI default"} · ${effort} effort · ${isolation}`,
    branch && ` · from ${branch}`,
    !form.project && " — pick a project and these become its own defaults",
  ];
  // Also offer the default, because it may be a branch, a tag or a commit that isn't in the list.
  const names = [...new Set([branch, ...branches.map(({ name }) => name)])].filter(Boolean);
  return (
    <section aria-labelledby={labelId} className="flex flex-col gap-2">
      <div className="flex items-center justify-between gap-4">
        <h3 id={labelId} className="text-label font-medium text-muted">
          Task settings
        </h3>
        <LinkButton aria-expanded={isOpen} onClick={() => setOpen(!isOpen)}>
          {isOpen ? "Hide" : "Show"}
        </LinkButton>
      </div>
      {isOpen ? (
        <>
          <CardDefaultsFields
            value={settings}
            hasPlanMode={false}
            onChange={(changed) => change({ settings: { ...form.settings, ...changed } })}
          />
          {branches.length > 0 && (
            <Field label="Base branch">
              <SearchableSelect
                value={branch}
                options={names.map((name) => ({ value: name, label: name }))}
                placeholder="Search branches…"
                emptyLabel="No matching branch"
                onChange={(name) => change({ branch: name })}
              />
            </Field>
          )}
        </>
      ) : (
        <p className="wrap-anywhere">{summary.filter(Boolean).join("")}</p>
      )}
    </section>
  );
}
