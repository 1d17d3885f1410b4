/*
 * Renders the choices that only a WordPress deploy has: host change, tag ids and registry entry.
 * Each control reads its value from the choice and reports just its own field, so the caller
 * merges the changes and holds the state. The registry entries are loaded here, and a failed load
 * shows below that field without affecting the others.
 */
import { Failure } from "../../../kit/failure.js";
import { Field } from "../../../kit/field.js";
import { Input } from "../../../kit/input.js";
import { useReadFailure } from "../../../kit/read-failure.js";
import { rpc } from "../../../kit/rpc.js";
import { Select } from "../../../kit/select.js";
import { untilAnswered } from "../until-answered.js";
import type { DeployChoice } from "./deploy-choice.js";

interface WordpressFieldsProps {
  choice: DeployChoice;
  onChange: (change: Partial<DeployChoice>) => void;
}

/** The fields for a relaunch on WordPress. */
export function WordpressFields({ choice, onChange }: WordpressFieldsProps) {
  // While this loads or if it fails, "None" is the only entry on offer. The rest of the form stays
  // usable, because the registry entry is optional.
  const installs = rpc.sites.list.useQuery(undefined, untilAnswered);
  const failure = useReadFailure(installs);
  return (
    <>
      <Field label="Does the host change?" hint="A change adds the DNS step.">
        <Select
          value={choice.hostChanges ? "yes" : "no"}
          onChange={({ target }) => onChange({ hostChanges: target.value === "yes" })}
        >
          <option value="no">No, same host</option>
          <option value="yes">Yes, new host</option>
        </Select>
      </Field>
      <Field
        label="Tag ids"
        hint="Analytics and tag manager ids to check after launch. Separate with commas."
      >
        <Input
          placeholder="GTM-XXXX, G-XXXX"
          autoCapitalize="characters"
          spellCheck={false}
          value={choice.tagIds}
          onChange={({ target }) => onChange({ tagIds: target.value })}
        />
      </Field>
      <div className="flex flex-col gap-1.5">
        <Field label="Registry entry" hint="The registry entry for this site, if it has one.">
          <Select
            value={choice.registryEntryId}
            onChange={({ target }) => onChange({ registryEntryId: target.value })}
          >
            <option value="">None</option>
            {installs.data?.map(({ id, name }) => (
              <option key={id} value={id}>
                {name}
              </option>
            ))}
          </Select>
        </Field>
        <Failure>{failure}</Failure>
      </div>
    </>
  );
}
