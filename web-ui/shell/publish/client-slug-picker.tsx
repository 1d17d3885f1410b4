import { useState } from "react";
import { clientSlugOf } from "../../../common/designs/slugs.js";
import { Failure } from "../../kit/failure.js";
import { Input } from "../../kit/input.js";
import { Skeleton } from "../../kit/loading.js";
import { Select } from "../../kit/select.js";
import { type ClientOption, clientAddressNote, clientLabel, sharedAddressNote } from "./client-options.js";
import { keepClientName, typedClientName } from "./typed-clients.js";
import { useClientOptions } from "./use-client-options.js";

/** The value of the option "New client...". No client can have this name. */
const NEW_CLIENT = "__new__";

export interface ClientSlugPickerProps {
  value: string;
  onChange: (slug: string) => void;
}

/** Selects a known client, or a new one by name. */
export function ClientSlugPicker(props: ClientSlugPickerProps) {
  const { options, failure } = useClientOptions();
  // Until the other clients are loaded, we can't know whether this one is new.
  if (!options) return <Skeleton className="h-8.5" />;
  return (
    <div className="flex flex-col gap-2">
      <Picker options={options} {...props} />
      <Failure>{failure && `Clients may be missing here. ${failure}`}</Failure>
    </div>
  );
}

function Picker({ options, value, onChange }: ClientSlugPickerProps & { options: readonly ClientOption[] }) {
  const [isNew, setNew] = useState(() => value !== "" && !options.some((one) => one.client_slug === value));
  /**
   * Whether the user has just chosen "New client...". Only then does the field for the name take the focus, because in
   * other cases the user may already be typing elsewhere.
   */
  const [isNewChosen, setNewChosen] = useState(false);
  const [typed, type] = useState(() => typedClientName(value) || value);
  const isTyped = clientSlugOf(typed.trim()) === value;
  const name = isTyped ? typed : value;
  /**
   * Whether to show the field for a new client's name. Not if something other than this picker has selected a known
   * client since.
   */
  const isNewShown = isNew && (isTyped || !options.some((one) => one.client_slug === value));
  const shared = sharedAddressNote(name, options);
  return (
    <div className="flex flex-col gap-2">
      <Select
        aria-label="Client"
        value={isNewShown ? NEW_CLIENT : value}
        onChange={({ target }) => {
          const isNewOne = target.value === NEW_CLIENT;
          setNew(isNewOne);
          setNewChosen(isNewOne);
          onChange(isNewOne ? "" : target.value);
        }}
      >
        <option value="">No client</option>
        <option value={NEW_CLIENT}>New client...</option>
        {options.map((option) => (
          <option key={option.client_slug} value={option.client_slug}>
            {clientLabel(option)}
          </option>
        ))}
      </Select>
      {isNewShown && (
        <>
          <Input
            autoFocus={isNewChosen}
            value={name}
            placeholder="Client name"
            aria-label="New client"
            spellCheck={false}
            onChange={({ target }) => {
              const slug = clientSlugOf(target.value.trim());
              type(target.value);
              keepClientName(slug, target.value.trim(), value);
              onChange(slug);
            }}
          />
          <p className={`text-label wrap-anywhere ${shared ? "text-warn" : "text-faint"}`}>
            {shared ?? clientAddressNote(name)}
          </p>
        </>
      )}
    </div>
  );
}
