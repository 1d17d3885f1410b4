/*
 * Lets the user describe a new custom node type and sends it to the server. The entered values
 * live in a draft, not in component state, and each field or choice button changes just its own
 * part of it. Submitting runs the request inside draft.save and through changeLab, and the dialog
 * closes itself only if the type was created. Choices and Choice are the small building blocks for
 * picking the look.
 */
import { type FormEvent, type ReactNode, useId, useState } from "react";
import { MAX_CUSTOM_TYPE_NAME_CHARACTERS } from "../../../common/lab/limits.js";
import {
  BLUEPRINT_COLORS,
  BLUEPRINT_SHAPES,
  type BlueprintColor,
  type BlueprintDomain,
  type BlueprintShape,
  COLOR_VALUES,
} from "../../../common/lab/vocabulary.js";
import { Button } from "../../kit/button.js";
import { classNames } from "../../kit/class-names.js";
import { Field } from "../../kit/field.js";
import { DraftKind } from "../../kit/forms/drafts.js";
import { UnsavedMark } from "../../kit/forms/unsaved-mark.js";
import { useDraft } from "../../kit/forms/use-draft.js";
import { Icon, type IconName } from "../../kit/icon.js";
import { Input } from "../../kit/input.js";
import { Modal } from "../../kit/modal.js";
import { server } from "../../kit/rpc.js";
import { useIsShown } from "../../kit/use-is-shown.js";
import { changeLab } from "../model/change-lab.js";
import type { OpenBlueprint } from "../model/open-blueprint.js";
import { CUSTOM_TYPE_ICONS } from "../model/tables.js";
import { capitalized } from "./option-buttons.js";

interface TypeFields {
  name: string;
  description: string;
  icon: IconName;
  color: BlueprintColor;
  shape: BlueprintShape;
}

/**
 * Created once for the module, so that useDraft gets the same object on each render.
 */
const drafts = new DraftKind<TypeFields>("lab type", { startsSomething: true });

/**
 * The starting values of the draft. Icon, color and shape already hold a choice, so the name is
 * the only thing the user must fill in before creating.
 */
const EMPTY: TypeFields = {
  name: "",
  description: "",
  icon: CUSTOM_TYPE_ICONS[0],
  color: "sky",
  shape: "card",
};

interface CreateTypeDialogProps {
  lab: OpenBlueprint;
  /** The palette's group that will list the new type. */
  domain: BlueprintDomain;
  /**
   * Called on cancel, and after a successful creation if the dialog is still shown. It isn't
   * called when the creation fails.
   */
  onClose: () => void;
}

export function CreateTypeDialog({ lab, domain, onClose }: CreateTypeDialogProps) {
  // The key joins lab and domain, so each group of each lab has a draft of its own. A lab with the
  // id "a1" and the domain "x" would give "a1 x".
  const draft = useDraft(drafts, `${lab.id} ${domain}`, EMPTY);
  const { name, description, icon, color, shape } = draft.value;
  const [isBusy, setBusy] = useState(false);
  // The submit button is in the modal's footer, outside the form element. Its form attribute
  // refers to this id, and without that link a click wouldn't submit anything.
  const formId = useId();
  // A function, because the answer is needed after the request has finished, when the value of
  // this render may be out of date.
  const isShown = useIsShown();
  // A name of spaces only counts as empty: "  " is trimmed to "" and Create stays disabled.
  const mayCreate = name.trim() !== "" && !isBusy;
  const create = async (event: FormEvent) => {
    // Without this, the browser would submit the form itself and load a new page.
    event.preventDefault();
    // Checks the button's condition again, so that a submit event that didn't come from the button
    // can't send an empty name.
    if (!mayCreate) return;
    setBusy(true);
    const look = { icon, color, shape, domain };
    // Built before the first await, so typing during the request doesn't change what is sent.
    // Trimming happens only here: " Bus " stays as typed in the field but is sent as "Bus".
    const input = { blueprintId: lab.id, name: name.trim(), description: description.trim(), ...look };
    await draft.save(async () => {
      const isCreated = await changeLab(lab, () => server.blueprint.createCustomType.mutate(input));
      // The user can close the dialog while the request is running. Calling onClose after that
      // could close something the parent has opened since.
      if (isCreated && isShown()) onClose();
      // Tells draft.save whether the type was created, even if the dialog is already gone.
      return isCreated;
    });
    // Matters after a failed attempt: the dialog is still open then, and Create becomes usable
    // again.
    setBusy(false);
  };
  return (
    <Modal
      open
      size="sm"
      title="Create custom type"
      onClose={onClose}
      footer={
        <>
          <UnsavedMark draft={draft} />
          <Button type="button" variant="ghost" size="sm" onClick={onClose}>
            Cancel
          </Button>
          <Button type="submit" form={formId} variant="primary" size="sm" disabled={!mayCreate}>
            {isBusy ? "Creating…" : "Create"}
          </Button>
        </>
      }
    >
      <form id={formId} onSubmit={(event) => void create(event)} className="flex flex-col gap-3.5">
        <Field label="Name">
          <Input
            autoFocus
            value={name}
            maxLength={MAX_CUSTOM_TYPE_NAME_CHARACTERS}
            placeholder="e.g. Message Bus"
            onChange={(event) => draft.change({ name: event.target.value })}
          />
        </Field>
        <Field label="Description">
          <Input
            value={description}
            placeholder="Optional"
            onChange={(event) => draft.change({ description: event.target.value })}
          />
        </Field>
        <Choices label="Icon" className="grid grid-cols-8 gap-1">
          {CUSTOM_TYPE_ICONS.map((choice) => (
            <Choice
              key={choice}
              name={choice}
              isChosen={choice === icon}
              onChoose={() => draft.change({ icon: choice })}
              className="flex aspect-square items-center justify-center"
            >
              <Icon name={choice} />
            </Choice>
          ))}
        </Choices>
        <Choices label="Color" className="flex flex-wrap gap-2">
          {BLUEPRINT_COLORS.map((choice) => (
            <button
              key={choice}
              type="button"
              title={choice}
              aria-label={choice}
              aria-pressed={choice === color}
              onClick={() => draft.change({ color: choice })}
              style={{ backgroundColor: COLOR_VALUES[choice] }}
              className={classNames(
                "size-6 rounded-[0.3125rem]",
                choice === color && "ring-2 ring-ink ring-offset-2 ring-offset-surface-1",
              )}
            />
          ))}
        </Choices>
        <Choices label="Shape" className="flex flex-wrap gap-1">
          {BLUEPRINT_SHAPES.map((choice) => (
            <Choice
              key={choice}
              isChosen={choice === shape}
              onChoose={() => draft.change({ shape: choice })}
              className="min-h-7 px-2 text-label"
            >
              {capitalized(choice)}
            </Choice>
          ))}
        </Choices>
      </form>
    </Modal>
  );
}

/**
 * Groups buttons under a legend, which gives the whole group a name for screen readers. The
 * min-w-0 class is needed because browsers don't let a fieldset shrink below its content by
 * default.
 */
function Choices({ label, className, children }: { label: string; className: string; children: ReactNode }) {
  return (
    <fieldset className="min-w-0">
      <legend className="mb-1.5 text-label font-medium text-muted">{label}</legend>
      <div className={className}>{children}</div>
    </fieldset>
  );
}

interface ChoiceProps {
  /** The button's name for its tooltip and for screen readers. Needed if the button shows no text. */
  name?: string;
  isChosen: boolean;
  onChoose: () => void;
  className: string;
  children: ReactNode;
}

/**
 * Draws one toggle button of a group. Its explicit type keeps a click from submitting the form
 * around it. Without a name, as for the shapes, React leaves out the title and aria-label, and the
 * visible text names the button. The color swatches don't use this component, since they are drawn
 * as a filled square with a ring.
 */
function Choice({ name, isChosen, onChoose, className, children }: ChoiceProps) {
  return (
    <button
      type="button"
      title={name}
      aria-label={name}
      aria-pressed={isChosen}
      onClick={onChoose}
      className={classNames(
        "rounded-control border transition-colors",
        isChosen
          ? "border-accent text-ink ring-1 ring-accent"
          : "border-hairline text-muted hover:border-muted/50 hover:text-ink",
        className,
      )}
    >
      {children}
    </button>
  );
}
