/*
 * Renders the controlled fields that identify a chip: label, family, group, scope and description.
 * It holds no state of its own. Each value comes from `text`, and each edit goes up through
 * `onType` as a partial with one changed field. The flags in the props decide which fields can be
 * edited, which are shown, and which notes appear beside them.
 */
import { MonoText } from "../../kit/badge.js";
import { Checkbox } from "../../kit/checkbox.js";
import { Field } from "../../kit/field.js";
import { Input } from "../../kit/input.js";
import { Select } from "../../kit/select.js";
import type { ChipText } from "./chip-text.js";
import { familyOf, familyOptions } from "./families.js";

interface RecordFieldsProps {
  text: ChipText;
  /**
   * May be empty, as for a new chip without a label. The hint under the label then says "(from the
   * label)" instead of showing an id.
   */
  id: string;
  /**
   * A new chip gets the focus in its label field and a free choice of family. For an existing chip
   * the family is locked unless `isFamilyOpen` is set, and the hint says that the id is fixed.
   */
  isNew: boolean;
  /** Whether the draft was saved in another browser. Its group and description aren't known here then. */
  isFromElsewhere: boolean;
  /** Whether the author still has to choose the family, because the registry doesn't return it. */
  isFamilyOpen: boolean;
  /**
   * Decides whether the checkbox is there at all, while `isScopeFixed` leaves it visible but
   * disabled.
   */
  mayChooseScope: boolean;
  isScopeFixed: boolean;
  /**
   * Must be merged into the current text, not replace it: typing "A" as the label sends only `{
   * label: "A" }`.
   */
  onType: (part: Partial<ChipText>) => void;
}

/** The fields for the chip's name, and for where users find it. */
export function RecordFields(props: RecordFieldsProps) {
  const { text, id, isNew, isFromElsewhere, isFamilyOpen, mayChooseScope, isScopeFixed, onType } = props;
  const idNote = (
    <>
      id: <MonoText>{id || "(from the label)"}</MonoText>
      {!isNew && " (fixed for an existing chip)"}
    </>
  );
  return (
    <>
      <Field label="Label" hint={idNote}>
        <Input
          autoFocus={isNew}
          placeholder="GSC Index Audit"
          value={text.label}
          onChange={({ target }) => onType({ label: target.value })}
        />
      </Field>
      {isFromElsewhere && (
        <p role="status" className="text-warn">
          This draft was saved in another browser. Its group and description aren't known here: check them
          before you save, or submit the draft as it is.
        </p>
      )}
      <div className="grid gap-4 sm:grid-cols-2">
        <Field label="Family">
          <Select
            value={text.family ?? ""}
            disabled={!isNew && !isFamilyOpen}
            onChange={({ target }) => onType({ family: familyOf(target.value) })}
          >
            {text.family === null && <option value="">Choose…</option>}
            {familyOptions}
          </Select>
        </Field>
        <Field label="Group">
          <Input
            placeholder="seo"
            value={text.groupId}
            onChange={({ target }) => onType({ groupId: target.value })}
          />
        </Field>
      </div>
      {mayChooseScope && (
        <Checkbox
          checked={text.isForEveryone}
          disabled={isScopeFixed}
          onChange={(isForEveryone) => onType({ isForEveryone })}
        >
          For every organization
        </Checkbox>
      )}
      <Field label="Description">
        <Input
          placeholder="What this chip does, one line."
          value={text.description}
          onChange={({ target }) => onType({ description: target.value })}
        />
      </Field>
    </>
  );
}
