/*
 * Draws the form that gives a shared chip its end date and sends it through `changeRegistry`. The
 * three inputs are kept under keys with one common prefix, so a single call drops them together
 * once the change has succeeded. While a request runs, the whole fieldset is disabled, which also
 * stops a second submit.
 */
import { useState } from "react";
import { Button } from "../../kit/button.js";
import { Field } from "../../kit/field.js";
import { Input } from "../../kit/input.js";
import { longCall, server } from "../../kit/rpc.js";
import { dropUnsentTexts, useTypedText } from "../../shell/unsent-text.js";
import { changeRegistry } from "./change-registry.js";
import { canEndOn, endOfDay } from "./wind-down-day.js";

const TEXT_KEY_PREFIX = "chip-wind-down:";

/** The form that sets the last day of a shared chip. */
export function WindDown() {
  const [id, typeId] = useTypedText(`${TEXT_KEY_PREFIX}id`, "");
  const [day, typeDay] = useTypedText(`${TEXT_KEY_PREFIX}day`, "");
  const [note, typeNote] = useTypedText(`${TEXT_KEY_PREFIX}note`, "");
  const [isBusy, setBusy] = useState(false);
  // An empty date doesn't count as past, so no error shows before the user picks one. The submit
  // button tests for the empty date itself.
  const isPast = day !== "" && !canEndOn(day, new Date());
  const send = async () => {
    setBusy(true);
    // "2031-03-01" is sent as "2031-03-01T23:59:59Z", so the chosen day still counts in full, in
    // UTC. A note of only spaces trims to an empty string, and spreading that adds no `note` key
    // at all.
    const input = { id: id.trim(), sunsetAt: endOfDay(day), ...(note.trim() && { note: note.trim() }) };
    const done = "Wind-down set. The chip keeps working until that date.";
    // The typed texts are dropped only after success. After a failure they stay in the form, so
    // the user can try again.
    if (await changeRegistry(() => server.capabilities.setSunset.mutate(input, longCall), done)) {
      dropUnsentTexts(TEXT_KEY_PREFIX);
    }
    setBusy(false);
  };
  return (
    <form
      className="flex flex-col gap-4 border-t border-hairline pt-5"
      onSubmit={(event) => {
        event.preventDefault();
        void send();
      }}
    >
      <div>
        <h2 className="text-title">Wind down a shared chip</h2>
        <p className="max-w-[75ch] text-muted">
          The chip keeps resolving and materializing until the date, and every organization receiving it is
          told it is going away and when. To pull something immediately, remove it from the chip library
          instead: that is a different act.
        </p>
      </div>
      <fieldset disabled={isBusy} className="flex max-w-140 min-w-0 flex-col gap-4">
        <Field label="Chip id">
          <Input
            className="font-mono"
            placeholder="chip id"
            spellCheck={false}
            value={id}
            onChange={({ target }) => typeId(target.value)}
          />
        </Field>
        <Field label="Wind-down date" error={isPast && "Choose today or a later day."}>
          <Input
            type="date"
            className="max-w-48"
            value={day}
            onChange={({ target }) => typeDay(target.value)}
          />
        </Field>
        <Field label="Reason">
          <Input
            placeholder="Why it is going away"
            value={note}
            onChange={({ target }) => typeNote(target.value)}
          />
        </Field>
        <Button type="submit" className="self-start" disabled={!id.trim() || !day || isPast}>
          Set wind-down
        </Button>
      </fieldset>
    </form>
  );
}
