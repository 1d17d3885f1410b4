/*
 * Collects an ad concept and a choice of formats, and starts the generation of a creative kit from
 * them. The concept lives in the store for unsent texts, while the ticked formats are plain
 * component state and are lost when the box is removed. The radio script below takes a separate
 * path: it is a saved field with its own text and save call, and does not depend on the gate or on
 * a running generation.
 */
import { useId, useState } from "react";
import { CREATIVE_FORMATS } from "../../../common/cowork/plans/creative-formats.js";
import type { PlanOutput } from "../../../common/cowork/plans/marketing-plan.js";
import { Button } from "../../kit/button.js";
import { Failure } from "../../kit/failure.js";
import { Field } from "../../kit/field.js";
import { SavedField } from "../../kit/forms/saved-field.js";
import { Textarea } from "../../kit/input.js";
import { Spinner } from "../../kit/loading.js";
import { TickBox } from "../../kit/tick-box.js";
import { showToast } from "../../kit/toast-store.js";
import { FeatureGateReason } from "../../shell/feature-gate.js";
import { keepUnsentText, useUnsentText } from "../../shell/unsent-text.js";
import { BuilderBox } from "./builder-box.js";
import { builderTexts, saveRadio } from "./builder-texts.js";
import { generateKit, useIsMakingKit, useMediaGate } from "./paid-work.js";

interface CreativeKitBoxProps {
  itemId: string;
  plan: Pick<PlanOutput, "creativeStatus" | "radioScript">;
}

/** Has advertisements made in several sizes, and lets the user write a radio script. */
export function CreativeKitBox({ itemId, plan }: CreativeKitBoxProps) {
  const { creativeStatus: status, radioScript } = plan;
  // Starts with all formats ticked.
  const [formats, setFormats] = useState<string[]>(() => CREATIVE_FORMATS.map(({ key }) => key));
  // Contains the item's id, so that a concept typed for one plan does not appear in another.
  const draft = `creative kit ${itemId}`;
  const text = useUnsentText(draft);
  // The trimmed text is both measured and sent: " ad " counts as two characters, which is below
  // the minimum of three, so the button stays disabled.
  const brief = text.trim();
  const gate = useMediaGate();
  // Either signal is enough: a run tracked for this item, or a plan whose status says so. While it
  // holds, the button is disabled and an earlier failure is hidden.
  const isMaking = useIsMakingKit(itemId) || status === "generating";
  // Serves as a prefix, so that each format's tick box gets its own id for its label.
  const id = useId();
  return (
    <BuilderBox title="Creative kit">
      <Field label="Ad concept" isLabelHidden>
        <Textarea
          rows={2}
          placeholder="Describe the ad concept, e.g. clean product shot on a warm gradient background, premium and minimal"
          value={text}
          onChange={({ target }) => keepUnsentText(draft, target.value)}
        />
      </Field>
      <fieldset className="flex min-w-0 flex-wrap gap-x-5 gap-y-2">
        <legend className="sr-only">Formats</legend>
        {CREATIVE_FORMATS.map(({ key, label }) => (
          <span key={key} className="flex items-center gap-2">
            <TickBox
              id={`${id}-${key}`}
              checked={formats.includes(key)}
              onChange={({ target }) => {
                // Removing the key first means that it can't end up in the list twice. A format
                // that is ticked again moves to the end: with a, b and c, switching a off and on
                // gives b, c, a.
                const others = formats.filter((other) => other !== key);
                setFormats(target.checked ? [...others, key] : others);
              }}
            />
            <label htmlFor={`${id}-${key}`}>{label}</label>
          </span>
        ))}
      </fieldset>
      <div className="flex flex-wrap items-center gap-3">
        <Button
          type="button"
          disabled={isMaking || !gate.on || brief.length < 3}
          onClick={() => void generateKit({ itemId, brief, formats })}
        >
          {isMaking ? "Generating (~1-3 min)..." : "Generate creative kit"}
        </Button>
        {isMaking && <Spinner />}
        <FeatureGateReason reason={gate.reason} />
      </div>
      {status === "failed" && !isMaking && <Failure>Creative generation failed.</Failure>}
      <p className="text-label text-muted">
        Generates sized display, social, and OOH stills from one brief via Fennick + FAL, then refreshes the
        portal preview above.
      </p>
      <SavedField
        label="Radio script"
        isMultiline
        placeholder="Radio script (read-aloud text, no audio is generated)"
        stored={radioScript}
        text={builderTexts(itemId).radio}
        onSave={async (script) => {
          // The message appears only after the save has succeeded; an error skips it and passes to
          // the field.
          await saveRadio(itemId, script);
          showToast("Radio script saved", "success");
        }}
      />
    </BuilderBox>
  );
}
