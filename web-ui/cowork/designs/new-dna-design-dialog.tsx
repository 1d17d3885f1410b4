/*
 * Renders the form for a new design and starts an agent with it. The values, the draft and the
 * running tasks live in `useDesignForm`; the fields here show `design` and report each edit
 * through `form.change` as a partial design. It is opened as a workflow, which can also hand the
 * brand's texts to the studio, or from a failed design, whose request then fills the form. The
 * dialog closes itself only after a successful start.
 */
import type { BuildType } from "../../../common/designs/brief.js";
import { MAX_PROJECT_NAME } from "../../../common/field-limits.js";
import { Button } from "../../kit/button.js";
import { DialogFooter } from "../../kit/dialog-footer.js";
import { Field } from "../../kit/field.js";
import { UnsavedMark } from "../../kit/forms/unsaved-mark.js";
import { Icon } from "../../kit/icon.js";
import { Input, Textarea } from "../../kit/input.js";
import { Spinner } from "../../kit/loading.js";
import { Modal } from "../../kit/modal.js";
import { Select } from "../../kit/select.js";
import { useIsShown } from "../../kit/use-is-shown.js";
import type { CoworkItem } from "../../shell/cowork/cowork-items.js";
import { ClientSlugPicker } from "../../shell/publish/client-slug-picker.js";
import type { WorkflowProps } from "../workflows.js";
import { type DesignForm, useDesignForm } from "./design-draft.js";
import { ExampleFields } from "./example-fields.js";
import { missingText, type NewDesign } from "./new-design.js";

/**
 * The type demands a label for each build type, so a new one can't be forgotten. The order of the
 * keys is the order of the options, and `isBuildType` accepts exactly these keys.
 */
const BUILD_TYPES: Record<BuildType, string> = {
  website: "Full website (multi-page)",
  landing: "Landing page (single page)",
  presentation: "Presentation / pitch deck",
  styleguide: "Brand style guide",
  email: "Campaign Email",
};

interface NewDnaDesignDialogProps {
  onClose: () => void;
  /** A design that failed to start. The form then begins with its request. */
  item?: CoworkItem;
  /** Opens the studio instead, to make an image for the brand from this text. */
  onGenerateAsset?: (text: string) => void;
}

/** Asks for everything that an agent needs to know before it designs. */
export function NewDnaDesignDialog({ onClose, item, onGenerateAsset }: NewDnaDesignDialogProps) {
  // `item` is only passed on here. The three flags are separate because each blocks something
  // different: an upload blocks the file button and the start, enhancing blocks its own button,
  // and starting blocks another start.
  const { form, draft, design, isUploading, isEnhancing, isStarting } = useDesignForm(item);
  // Lets `start` find out, after its wait, whether this dialog is still there.
  const isShown = useIsShown();
  const start = async () => {
    // A start that yields a falsy result leaves the dialog open, so what was typed isn't lost. If
    // the user closed it during the wait, `onClose` must not be called a second time, as it might
    // by then affect something else.
    if ((await form.start(design)) && isShown()) onClose();
  };
  // `missingText` names what is lacking as the button's obstacle, whereas a running upload or
  // start simply disables it. Waiting for the upload matters because the request refers to the
  // file by its upload id. "Generate assets" needs a description only; with an empty vision,
  // trimming removes the space left at the end of the joined text.
  return (
    <Modal
      open
      size="lg"
      title="New design (DNA)"
      onClose={onClose}
      footer={
        <DialogFooter onCancel={onClose}>
          <UnsavedMark draft={draft} />
          {onGenerateAsset && (
            <Button
              type="button"
              disabled={!design.brandDescription.trim()}
              onClick={() => onGenerateAsset(`${design.brandDescription} ${design.brandVision}`.trim())}
            >
              Generate assets
            </Button>
          )}
          <Button
            type="button"
            variant="primary"
            obstacle={missingText(design)}
            disabled={isStarting || isUploading}
            onClick={() => void start()}
          >
            {isStarting ? "Starting..." : "Generate design"}
          </Button>
        </DialogFooter>
      }
    >
      <div className="flex flex-col gap-5 pb-2">
        <fieldset aria-describedby="design-client-hint" className="min-w-0">
          <legend className="mb-1.5 text-label font-medium text-muted">Client (optional)</legend>
          <ClientSlugPicker
            value={design.clientSlug}
            onChange={(clientSlug) => form.change({ clientSlug })}
          />
          <p id="design-client-hint" className="mt-1.5 text-label text-faint">
            Pick an existing client to pre-fill their brand profile, or add a new one.
          </p>
        </fieldset>
        <Field
          label="Project name"
          hint="Names this design. Its files go in their own folder, named from this."
        >
          <Input
            value={design.projectName}
            maxLength={MAX_PROJECT_NAME}
            placeholder="Joe's Café & Bar"
            onChange={({ target }) => form.change({ projectName: target.value })}
          />
        </Field>
        <BuildTypeField form={form} value={design.buildType} />
        <Field label="Domain (optional)">
          <Input
            value={design.domain}
            placeholder="joes-cafe.example (leave blank if the client has no domain yet)"
            autoCapitalize="none"
            spellCheck={false}
            onChange={({ target }) => form.change({ domain: target.value })}
          />
        </Field>
        <ExampleFields form={form} design={design} isUploading={isUploading} />
        <Field label="Competitors (optional, one URL per line)">
          <Textarea
            rows={3}
            value={design.competitors}
            placeholder="https://other-cafe.example"
            spellCheck={false}
            onChange={({ target }) => form.change({ competitors: target.value })}
          />
        </Field>
        <BrandFields form={form} design={design} isEnhancing={isEnhancing} />
      </div>
    </Modal>
  );
}

export function NewDesignWorkflow({ onClose, onOpenWorkflow }: WorkflowProps) {
  // The text travels with the switch to the studio, so the user needn't type it again. The
  // preview's retry passes no such handler, and there the button is missing.
  return <NewDnaDesignDialog onClose={onClose} onGenerateAsset={(text) => onOpenWorkflow("studio", text)} />;
}

function BuildTypeField({ form, value }: { form: DesignForm; value: BuildType }) {
  // `Object.entries` types the keys as plain strings, and so does the select's event. That is why
  // a change is checked before it goes into the design.
  const types = Object.entries(BUILD_TYPES);
  return (
    <Field label="What are you building?" hint="This tunes the design session to what you are creating.">
      <Select
        value={value}
        onChange={({ target }) => {
          // A value outside the list keeps the current type, so the design can't end up with one
          // that has no label.
          const buildType = isBuildType(target.value) ? target.value : value;
          form.change({ buildType });
        }}
      >
        {types.map(([type, label]) => (
          <option key={type} value={type}>
            {label}
          </option>
        ))}
      </Select>
    </Field>
  );
}

/**
 * `Object.hasOwn` looks at the record's own keys only. With the `in` operator, an inherited name
 * such as "toString" would pass as a build type.
 */
const isBuildType = (text: string): text is BuildType => Object.hasOwn(BUILD_TYPES, text);

interface BrandFieldsProps {
  form: DesignForm;
  design: NewDesign;
  isEnhancing: boolean;
}

function BrandFields({ form, design, isEnhancing }: BrandFieldsProps) {
  // `before` holds the texts from before the last enhancement and decides whether "Undo" is shown.
  const { brandDescription, brandVision, before } = design;
  // "Undo" writes the earlier texts back and clears `before` in the same change, so the button
  // disappears and can't be applied twice. Because `before` may hold just one of the texts, the
  // other then keeps its current value. "Enhance" needs both texts to be more than spaces, and is
  // disabled while it runs so that two results can't compete for the same fields.
  return (
    <section aria-labelledby="brand-texts" className="flex flex-col gap-3">
      <div className="flex flex-wrap items-center justify-between gap-x-2">
        <h3 id="brand-texts" className="font-medium">
          Brand description, vision & future
        </h3>
        <span className="flex items-center gap-1">
          {before && (
            <Button
              type="button"
              size="sm"
              variant="ghost"
              onClick={() => form.change({ ...before, before: null })}
            >
              Undo
            </Button>
          )}
          <Button
            type="button"
            size="sm"
            variant="ghost"
            title="Enhance the brand description, vision, and future: turns a rough brief into a richer, differentiated one. Use Undo to revert."
            disabled={!brandDescription.trim() || !brandVision.trim() || isEnhancing}
            onClick={() => void form.enhanceTexts(design)}
          >
            {isEnhancing ? <Spinner /> : <Icon name="sparkles" />}
            {isEnhancing ? "Enhancing..." : "Enhance"}
          </Button>
        </span>
      </div>
      <Field label="Brand description">
        <Textarea
          rows={3}
          value={brandDescription}
          placeholder="What the brand does, who it serves, its tone."
          onChange={({ target }) => form.change({ brandDescription: target.value })}
        />
      </Field>
      <Field label="Brand vision and future">
        <Textarea
          rows={3}
          value={brandVision}
          placeholder="Where the brand is headed, and the feeling the site should convey. Growth plans, new markets, repositioning."
          onChange={({ target }) => form.change({ brandVision: target.value })}
        />
      </Field>
    </section>
  );
}
