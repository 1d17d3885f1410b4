/*
 * Renders one step of the marketing plan brief. The text fields come from the step's rows in
 * `MARKETING_PLAN_STEPS`, while the client picker, the packages and the switches are tied to
 * certain step titles. Nothing is stored here: values come from `kept.brief`, each edit goes to
 * `kept.draft.change`, and the next render shows the result. Lists are handed over whole, as new
 * arrays, rather than changed in place.
 */
import type { PlanPackage } from "../../../common/cowork/plans/marketing-plan.js";
import { Button } from "../../kit/button.js";
import { Field } from "../../kit/field.js";
import { Input, Textarea } from "../../kit/input.js";
import { Switch } from "../../kit/switch.js";
import { toggled } from "../../kit/toggled.js";
import { ClientSlugPicker } from "../../shell/publish/client-slug-picker.js";
import { type BriefFieldRow, MARKETING_PLAN_STEPS, PLAN_AD_FORMATS, PLAN_CHANNELS } from "./brief-steps.js";
import type { KeptBrief } from "./kept-briefs.js";
import { EMPTY_PACKAGE } from "./plan-brief.js";

const CAPTION = "mb-2 text-label font-medium text-muted";

export function BriefStepFields({ step, kept }: { step: number; kept: KeptBrief }) {
  // A step number outside the table gives an empty column instead of an exception. The titles are
  // compared as plain strings below, so renaming "Brand", "Packages" or "Channels & creative" in
  // the table alone would make their extra controls vanish without a type error.
  const { title, intro, fields = [] } = MARKETING_PLAN_STEPS[step] ?? {};
  // Reading and writing use different shapes. The goals, for example, are read from
  // `brief.texts.goals` but written with `change({ goals: text })`, because the draft keeps its
  // fields flat.
  const { brief } = kept;
  const { change } = kept.draft;
  // The title of the channels step is checked twice because the table's fields stand between its
  // two groups of switches. The fallback to an empty text keeps an input controlled when the brief
  // has no text for its key.
  return (
    <div className="flex flex-col gap-4">
      {intro && <p className="text-muted">{intro}</p>}
      {title === "Brand" && (
        <fieldset className="min-w-0">
          <legend className={CAPTION}>Client (optional)</legend>
          <ClientSlugPicker
            value={brief.texts.clientSlug ?? ""}
            onChange={(clientSlug) => change({ clientSlug })}
          />
        </fieldset>
      )}
      {title === "Packages" && (
        <PackageBoxes packages={brief.packages} onChange={(packages) => change({ packages })} />
      )}
      {title === "Channels & creative" && (
        <Switches
          label="Channels"
          choices={PLAN_CHANNELS}
          chosen={brief.channels}
          onChange={(channels) => change({ channels })}
        />
      )}
      {fields.map((field) => (
        <BriefField
          key={field.key}
          field={field}
          value={brief.texts[field.key] ?? ""}
          onChange={(text) => change({ [field.key]: text })}
        />
      ))}
      {title === "Channels & creative" && (
        <Switches
          label="Ad formats (optional)"
          choices={PLAN_AD_FORMATS}
          chosen={brief.adFormats}
          onChange={(adFormats) => change({ adFormats })}
        />
      )}
    </div>
  );
}

interface BriefFieldProps {
  field: BriefFieldRow;
  /**
   * Empty if the brief has no text for this field.
   */
  value: string;
  onChange: (text: string) => void;
}

function BriefField({ field, value, onChange }: BriefFieldProps) {
  const { label, placeholder, rows, type } = field;
  // `rows` decides between the two controls, and `type` has an effect only without it. A row with
  // neither gets an ordinary text input of full width; a date input is kept narrow.
  return (
    <Field label={label}>
      {rows ? (
        <Textarea
          rows={rows}
          placeholder={placeholder}
          value={value}
          onChange={({ target }) => onChange(target.value)}
        />
      ) : (
        <Input
          type={type}
          className={type && "max-w-48"}
          placeholder={placeholder}
          value={value}
          onChange={({ target }) => onChange(target.value)}
        />
      )}
    </Field>
  );
}

interface SwitchesProps {
  label: string;
  /**
   * `PLAN_AD_FORMATS` has the same type, so both lists fit here.
   */
  choices: typeof PLAN_CHANNELS;
  /**
   * The ids of the choices that are switched on, not their labels.
   */
  chosen: readonly string[];
  /**
   * Gets the complete new list of ids, not just the one that was switched.
   */
  onChange: (ids: string[]) => void;
}

function Switches({ label, choices, chosen, onChange }: SwitchesProps) {
  // An id must be unique within its list, as it is both the React key and the value looked up in
  // `chosen`. It may recur in another list: "social" is a channel and an ad format, and the two
  // don't affect each other because they are kept in separate fields.
  return (
    <fieldset className="min-w-0">
      <legend className={CAPTION}>{label}</legend>
      <div className="grid gap-3 sm:grid-cols-2">
        {choices.map(({ id, label: name, hint }) => (
          <Switch
            key={id}
            label={name}
            hint={hint}
            checked={chosen.includes(id)}
            onChange={() => onChange(toggled(chosen, id))}
          />
        ))}
      </div>
    </fieldset>
  );
}

interface PackageBoxesProps {
  packages: readonly PlanPackage[];
  /**
   * Gets the complete list after each edit, addition or removal.
   */
  onChange: (packages: PlanPackage[]) => void;
}

function PackageBoxes({ packages, onChange }: PackageBoxesProps) {
  // Copies the list and the one entry that changes. With three packages, `put(1, { price: "$900"
  // })` keeps the first and third objects and replaces the second with a copy that has the new
  // price and its old name and summary.
  const put = (index: number, change: Partial<PlanPackage>) =>
    onChange(packages.map((entry, at) => (at === index ? { ...entry, ...change } : entry)));
  // Each added package is the same `EMPTY_PACKAGE` object, which works because edits replace an
  // entry and never write to it. Removing the first of two packages turns the second into "Package
  // 1"; its inputs still show the right text because their values come from the list. The visible
  // number is hidden from screen readers, which get it from the legend.
  return (
    <section aria-labelledby="plan-packages" className="flex flex-col gap-3">
      <div className="flex items-center justify-between gap-3">
        <h4 id="plan-packages" className="text-label font-medium text-muted">
          Packages (optional)
        </h4>
        <Button type="button" size="sm" onClick={() => onChange([...packages, EMPTY_PACKAGE])}>
          Add package
        </Button>
      </div>
      {packages.length === 0 && (
        <p className="text-muted">No packages yet. Add one if the plan should present tiered pricing.</p>
      )}
      {packages.map(({ name, price, summary }, index) => (
        <fieldset
          // biome-ignore lint/suspicious/noArrayIndexKey: a package is only identified by its position.
          key={index}
          className="flex min-w-0 flex-col gap-2 rounded-card border border-hairline p-4"
        >
          <legend className="sr-only">Package {index + 1}</legend>
          <div className="flex items-center justify-between gap-3">
            <span aria-hidden="true" className="font-medium">
              Package {index + 1}
            </span>
            <Button
              type="button"
              size="sm"
              variant="ghost"
              onClick={() => onChange(packages.filter((_, at) => at !== index))}
            >
              Remove
            </Button>
          </div>
          <div className="grid gap-2 sm:grid-cols-2">
            <Input
              aria-label="Name"
              placeholder="Name (e.g. Growth)"
              value={name}
              onChange={({ target }) => put(index, { name: target.value })}
            />
            <Input
              aria-label="Price"
              placeholder="Price (e.g. $2,500/mo)"
              value={price}
              onChange={({ target }) => put(index, { price: target.value })}
            />
          </div>
          <Textarea
            rows={2}
            aria-label="What's included"
            placeholder="What's included"
            value={summary}
            onChange={({ target }) => put(index, { summary: target.value })}
          />
        </fieldset>
      ))}
    </section>
  );
}
