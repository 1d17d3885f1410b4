/*
 * Lets the user describe a film, choose the slide it belongs to and have it made. The description
 * is kept outside the component as unsent text, and the work runs through `generateScene`, so both
 * outlast the dialog. The outcome comes back as the `status` of the refreshed item.
 */
import { useState } from "react";
import type { MediaStatus } from "../../../common/cowork/plans/marketing-plan.js";
import { Button } from "../../kit/button.js";
import { Failure } from "../../kit/failure.js";
import { Field } from "../../kit/field.js";
import { Textarea } from "../../kit/input.js";
import { Spinner } from "../../kit/loading.js";
import { FeatureGateReason } from "../../shell/feature-gate.js";
import { keepUnsentText, useUnsentText } from "../../shell/unsent-text.js";
import { BuilderBox } from "./builder-box.js";
import { generateScene, useIsMakingScene, useMediaGate } from "./paid-work.js";

/**
 * `slot` is what the server gets, `label` is on the button, and `place` completes the sentence at
 * the bottom. `as const` keeps the slots as literal types, which `generateScene` relies on.
 */
const SLOTS = [
  { slot: "hero", label: "Hero", place: "hero" },
  { slot: "close", label: "Footer", place: "footer" },
] as const;

type Slot = (typeof SLOTS)[number];

/** Has a film made for the background of the first or the last slide. */
export function SceneBox({ itemId, status }: { itemId: string; status: MediaStatus | undefined }) {
  const [{ slot, place }, choose] = useState<Slot>(SLOTS[0]);
  // The key has the item but not the slot, so the text stays when the user switches between hero
  // and footer.
  const draft = `scene ${itemId}`;
  const text = useUnsentText(draft);
  // Both the length check and the request use the trimmed text. "  ab " counts as 2 characters and
  // leaves the button disabled.
  const prompt = text.trim();
  const gate = useMediaGate();
  // The first part is true as soon as this browser asks, before the item has a new status. The
  // second covers work that the item reports, such as a scene started elsewhere. Together they
  // also hide an old failure while a new attempt runs.
  const isMaking = useIsMakingScene(itemId) || status === "generating";
  return (
    <BuilderBox title="Background scene (Fennick)">
      <fieldset className="flex min-w-0 flex-wrap gap-1.5">
        <legend className="sr-only">Where it moves</legend>
        {SLOTS.map((one) => (
          <Button
            key={one.slot}
            type="button"
            size="sm"
            aria-pressed={one.slot === slot}
            onClick={() => choose(one)}
          >
            {one.label}
          </Button>
        ))}
      </fieldset>
      <Field label="Scene" isLabelHidden>
        <Textarea
          rows={2}
          placeholder="Describe the scene, e.g. slow circling city skyline at night, highly realistic, cinematic"
          value={text}
          onChange={({ target }) => keepUnsentText(draft, target.value)}
        />
      </Field>
      <div className="flex flex-wrap items-center gap-3">
        <Button
          type="button"
          disabled={isMaking || !gate.on || prompt.length < 3}
          onClick={() => void generateScene({ itemId, slot, prompt })}
        >
          {isMaking ? "Generating scene (~1-2 min)..." : "Generate scene"}
        </Button>
        {isMaking && <Spinner />}
        <FeatureGateReason reason={gate.reason} />
      </div>
      {status === "failed" && !isMaking && <Failure>Scene generation failed.</Failure>}
      <p className="text-label text-muted">
        Generates a realistic looping background via Fennick + FAL and attaches it to the {place}. Takes a
        couple of minutes and uses FAL credits.
      </p>
    </BuilderBox>
  );
}
