/*
 * Renders the form for one studio cartridge: a list to choose it from, and below that one field
 * for each input it declares. Typed values go into the draft, while the chosen cartridge and
 * uploaded pictures go through the studio's kept state. A picture input therefore deals with both
 * places, because its value can be a typed address or an uploaded file. The only state held in
 * this code is the message of a failed upload.
 */
import { useState } from "react";
import { Button } from "../../kit/button.js";
import { errorSentence } from "../../kit/error-sentence.js";
import { Failure } from "../../kit/failure.js";
import { Field } from "../../kit/field.js";
import { FileChoice } from "../../kit/file-choice.js";
import type { Draft } from "../../kit/forms/use-draft.js";
import { Input } from "../../kit/input.js";
import { Select } from "../../kit/select.js";
import { useKeptState } from "../../shell/kept-state.js";
import { PromptInput } from "./prompt-input.js";
import {
  argOf,
  type Cartridge,
  type CartridgeInput,
  inputLabel,
  readPicture,
  type StudioArgs,
} from "./studio-form.js";
import { chooseCartridge, choosePicture, studioWork } from "./studio-work.js";

interface CartridgeFormProps {
  /**
   * The choices offered. `cartridge` is the current one, or undefined as long as none is chosen,
   * in which case only the list is shown.
   */
  cartridges: readonly Cartridge[];
  cartridge: Cartridge | undefined;
  args: StudioArgs;
  draft: Draft<StudioArgs>;
}

/**
 * Lets the user choose a cartridge, which is a kind of file that the studio can make, and shows the inputs that it
 * needs.
 */
export function CartridgeForm({ cartridges, cartridge, args, draft }: CartridgeFormProps) {
  // The key of each field contains the cartridge's id as well as the input's name. Two cartridges
  // can both have an input with the same name, and without the id React would keep the field, and
  // with it an old upload error, when the user switches.
  return (
    <div className="flex flex-col gap-4 pb-2">
      <Field label="Cartridge">
        <Select value={cartridge?.id ?? ""} onChange={({ target }) => chooseCartridge(target.value)}>
          <option value="" disabled>
            Choose a cartridge…
          </option>
          {cartridges.map(({ id, label }) => (
            <option key={id} value={id}>
              {label}
            </option>
          ))}
        </Select>
      </Field>
      {cartridge?.inputs.map((input) => (
        <ArgumentField
          key={`${cartridge.id} ${input.name}`}
          input={input}
          value={argOf(args, input.name)}
          draft={draft}
        />
      ))}
    </div>
  );
}

export interface ArgumentProps {
  input: CartridgeInput;
  value: string;
  draft: Draft<StudioArgs>;
}

/**
 * Picks the control for an input. The kind is checked before the name, so an asset gets the
 * picture control even if it is called "prompt". Anything else is a plain text field.
 */
function ArgumentField(props: ArgumentProps) {
  const { input, value, draft } = props;
  const { name, kind, placeholder } = input;
  if (kind === "asset") return <PictureInput {...props} />;
  if (name === "prompt") return <PromptInput {...props} />;
  return (
    <Field label={inputLabel(name)}>
      <Input
        value={value}
        placeholder={placeholder}
        onChange={({ target }) => draft.change({ [name]: target.value })}
      />
    </Field>
  );
}

function PictureInput({ input: { name, placeholder }, value, draft }: ArgumentProps) {
  const [failure, setFailure] = useState("");
  // Uploads are kept by input name. An entry can have a filename but no `url`; the form then asks
  // the user to choose that file again.
  const picture = useKeptState(studioWork, ({ pictures }) => pictures[name]);
  const label = inputLabel(name);
  // A typed address replaces an uploaded file, so the kept picture is dropped before the draft
  // changes. Otherwise the input would have two competing sources.
  const typeAddress = (address: string) => {
    choosePicture(name, undefined);
    draft.change({ [name]: address });
  };
  // Reads the chosen file and keeps it under the input's name. Without a file, only the old error
  // message goes away and an earlier picture stays.
  const take = async (file: File | undefined) => {
    setFailure("");
    if (!file) return;
    try {
      // The picture is stored only after it has been read completely, so a failed read leaves the
      // earlier choice in place and just shows the error.
      choosePicture(name, { filename: file.name, url: await readPicture(file) });
    } catch (error) {
      setFailure(errorSentence(error));
    }
  };
  return (
    <fieldset className="flex min-w-0 flex-col gap-2">
      <legend className="mb-1.5 text-label font-medium text-muted">{label}</legend>
      <div className="flex flex-wrap items-center gap-2">
        <FileChoice label="Upload image" accept="image/*" onFiles={([file]) => void take(file)} />
        <span className="text-label text-muted">or paste a URL</span>
        <Input
          type="url"
          aria-label={`${label}: address`}
          value={value.startsWith("data:") ? "" : value}
          placeholder={placeholder || "https://images.example/photo.jpg (image URL)"}
          onChange={({ target }) => typeAddress(target.value)}
          className="w-auto! min-w-48 flex-1"
        />
      </div>
      {value && (
        <div className="flex items-center gap-2">
          <img src={value} alt="Selected input" className="size-16 rounded-control object-cover" />
          <Button
            type="button"
            size="sm"
            variant="ghost"
            onClick={() => {
              // Typing an empty address clears both the draft's value and the kept picture, so no
              // separate reset is needed.
              typeAddress("");
              setFailure("");
            }}
          >
            Clear
          </Button>
        </div>
      )}
      {picture && !picture.url && (
        <p className="text-label text-muted wrap-anywhere">{`Choose ${picture.filename} again.`}</p>
      )}
      <Failure>{failure}</Failure>
    </fieldset>
  );
}
