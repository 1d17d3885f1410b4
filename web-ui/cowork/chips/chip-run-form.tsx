/*
 * Holds the state of a chip's form, draws its fields and starts the run. useChipRun combines the
 * kept content with the checks that permit a run, and ChipRunForm draws that state and calls its
 * `run` on submit. A chip with declared inputs gets a control for each of them and a note, while a
 * chip without inputs gets one request field. runInput follows the same split when it builds the
 * message for the server. The parent has to call useChipRun and pass the result on, so that a
 * button outside of the form can share it.
 */
import { useRef } from "react";
import { offeredFormats } from "../../../common/cowork/results.js";
import { ownValue } from "../../../common/json.js";
import { base64OfFile } from "../../kit/base64.js";
import { Field } from "../../kit/field.js";
import { Textarea } from "../../kit/input.js";
import { longCall, type RpcInputs, server } from "../../kit/rpc.js";
import { EnhancePromptButton } from "../../shell/enhance-prompt-button.js";
import { pageCache } from "../../shell/page-cache.js";
import { startItem, useStartSource } from "../start-item.js";
import { ChipInputControl } from "./chip-input-control.js";
import type { ChipInput, ChipSkill } from "./chip-routes.js";
import { type FilledForm, inputValueForRun, isFilled } from "./form-values.js";
import { clearKeptForm, type KeptForm, requestField, useKeptForm } from "./kept-forms.js";
import { ResultChoicePicker } from "./result-choice-picker.js";

export interface ChipToRun {
  chipId: string;
  family: string;
  label: string;
  placeholder: string;
  inputs: ChipSkill["inputs"];
  result: ChipSkill["result"];
}

type RunInput = RpcInputs["coworker"]["runChip"];

const NOWHERE = "This chip has no destination for its results. Its author has to choose one.";

/**
 * Returns the state of a chip's form, and the function that runs the chip. The form keeps its content until a run has
 * started.
 */
export function useChipRun({ chipId, inputs, result }: ChipToRun, onStarted: (itemId: string) => void) {
  const element = useRef<HTMLFormElement>(null);
  // useStartSource and startItem must get the same key, because it connects the start with this
  // form's `isStarting`.
  const startKey = `chip ${chipId}`;
  const isStarting = useStartSource(startKey, element, onStarted);
  const kept = useKeptForm(chipId, { inputs, result });
  const { form } = kept;
  // A chip without a result to choose has no obstacle. Only one that declares a result but can
  // offer no format for it is held back.
  const obstacle = result && offeredFormats(result).length === 0 ? NOWHERE : null;
  // Optional inputs don't hold up a run: if none is required, the untouched form counts as filled
  // in. Without declared inputs, a request made of spaces doesn't count.
  const isFilledIn =
    inputs.length > 0
      ? inputs.every((input) => !input.required || isFilled(input, form))
      : form.request.trim() !== "";
  const isReady = isFilledIn && obstacle === null && !isStarting;
  const run = async () => {
    // Checked here as well, because a submit event reaches this function however the button is
    // drawn.
    if (!isReady) return;
    const hasStarted = await startItem({
      startKey,
      failureText: "Couldn't start the run",
      // The message is built inside `begin`, so a file that can't be read rejects the start just
      // as a failed call does.
      begin: async () => server.coworker.runChip.mutate(await runInput(chipId, inputs, form), longCall),
    });
    if (hasStarted) clearKeptForm(chipId);
    // The server may have refused a field that the chip no longer has, so load the chip again.
    else void pageCache.capabilities.catalog.invalidate();
  };
  return { element, kept, isStarting, isReady, obstacle, run };
}

interface ChipRunFormProps {
  /** The submit button is outside of the form, and refers to it by this id. */
  id: string;
  chip: ChipToRun;
  state: ReturnType<typeof useChipRun>;
}

export function ChipRunForm({ id, chip, state }: ChipRunFormProps) {
  const { inputs, result } = chip;
  const { element, kept, isStarting, run } = state;
  const { form, fill } = kept;
  // The disabled fieldset locks the fields and the buttons in it during a start, so the content
  // can't be edited while it is being sent.
  return (
    <form
      id={id}
      ref={element}
      className="min-w-0"
      onSubmit={(event) => {
        // Otherwise the browser would submit the form itself and load a page.
        event.preventDefault();
        void run();
      }}
    >
      <fieldset disabled={isStarting} className="flex min-w-0 flex-col gap-4">
        {inputs.length > 0 ? (
          <DeclaredFields inputs={inputs} kept={kept} />
        ) : (
          <RequestField {...chip} kept={kept} />
        )}
        {result && (
          <ResultChoicePicker
            result={result}
            value={form.result}
            onChange={(choice) => fill({ result: choice })}
          />
        )}
        {inputs.length > 0 && (
          <Field label="Anything else?">
            <Textarea rows={3} value={form.note} onChange={({ target }) => fill({ note: target.value })} />
          </Field>
        )}
      </fieldset>
    </form>
  );
}

function RequestField({ chipId, label, family, placeholder, kept }: ChipToRun & { kept: KeptForm }) {
  const { form, fill } = kept;
  // Typing and the enhance button both write through this function, so they change the same kept
  // request.
  const change = (request: string) => fill({ request });
  return (
    <div className="flex flex-col gap-1.5">
      <Field label={`${label} request`}>
        <Textarea
          autoFocus
          rows={6}
          placeholder={placeholder}
          value={form.request}
          onChange={({ target }) => change(target.value)}
        />
      </Field>
      <div className="flex justify-end">
        <EnhancePromptButton
          field={requestField(chipId)}
          kind={family === "proposals" ? "proposal" : "marketing"}
          value={form.request}
          onChange={change}
        />
      </div>
    </div>
  );
}

function DeclaredFields({ inputs, kept }: { inputs: readonly ChipInput[]; kept: KeptForm }) {
  const { form, fill } = kept;
  // Each change passes on a complete `values` object with the other inputs copied. With { a: "1",
  // b: "2" }, typing "3" into b gives { a: "1", b: "3" }.
  return inputs.map((input, index) => (
    <ChipInputControl
      key={input.id}
      input={input}
      takesFocus={index === 0}
      value={form.values[input.id]}
      file={ownValue(form.files, input.id)}
      onChange={(value) => fill({ values: { ...form.values, [input.id]: value } })}
      onFile={(file) => {
        // Takes the old entry out first, so that removing a file leaves no key behind. runInput
        // reads every entry of `files`, and an undefined one would fail.
        const { [input.id]: _, ...others } = form.files;
        fill({ files: file ? { ...others, [input.id]: file } : others });
      }}
    />
  ));
}

async function runInput(
  chipId: string,
  inputs: readonly ChipInput[],
  { values, files, note, request, result }: FilledForm,
): Promise<RunInput> {
  // Without a choice the key is left out, not sent as null.
  const chosen = result ? { result } : {};
  if (inputs.length === 0) return { chipId, request: request.trim(), ...chosen };
  // Blank inputs are left out of the message, and file inputs travel separately below. A number
  // typed as " 12 " is sent as 12, and a text of " " gets no entry.
  const filled = inputs.flatMap((input) => {
    const value = input.type === "file" ? undefined : inputValueForRun(input, values[input.id]);
    return value === undefined ? [] : [[input.id, value] as const];
  });
  // The files are read at the same time. If one fails, the whole message fails, so no run starts
  // with only some of them.
  const read = Object.entries(files).map(async ([fieldId, file]) => {
    const base64 = await base64OfFile(file).catch(() => {
      throw new Error("Couldn't read the chosen file");
    });
    return { fieldId, name: file.name, base64 };
  });
  return {
    chipId,
    values: Object.fromEntries(filled),
    files: await Promise.all(read),
    note: note.trim(),
    ...chosen,
  };
}
