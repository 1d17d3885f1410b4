import { useState } from "react";
import { Checkbox } from "../../kit/checkbox.js";
import { Field } from "../../kit/field.js";
import { Input, Textarea } from "../../kit/input.js";
import { MultiSelect } from "../../kit/multi-select.js";
import { SearchableSelect } from "../../kit/searchable-select.js";
import { Select } from "../../kit/select.js";
import { Switch } from "../../kit/switch.js";
import { TickBox } from "../../kit/tick-box.js";
import { LONG_TEXT } from "../row.js";

export const title = "Fields";

const people = ["Ada", "Ben", "Chloé", "Dmitri", "Eun-ji", "Fatima"].map((name) => ({
  value: name,
  label: name,
  secondary: `${name.toLowerCase()}@example.org`,
}));
const options = [...people, { value: "long", label: LONG_TEXT, secondary: LONG_TEXT }];

export default function Entry() {
  const [person, setPerson] = useState<string | null>("Ben");
  const [people, setPeople] = useState(["Ada", "Chloé", "Eun-ji"]);
  const [branch, setBranch] = useState("main");
  const [isOn, setOn] = useState(true);
  return (
    <div className="grid items-start gap-x-8 gap-y-5 sm:grid-cols-2">
      <Field label="Name" hint="Shown in the sidebar." help="The rest of your team sees this name, too.">
        <Input placeholder="My project" />
      </Field>
      <Field label="Port" error="This port is in use.">
        <Input defaultValue="7890" />
      </Field>
      <Field label="Disabled">
        <Input disabled value="Not now" />
      </Field>
      <Field label="Too long">
        <Input defaultValue={LONG_TEXT} />
      </Field>
      <Field label="Description">
        <Textarea placeholder="What should be done?" />
      </Field>
      <div className="flex flex-col gap-4">
        <Switch
          checked={isOn}
          onChange={setOn}
          label="Keep this computer awake"
          hint="While an agent works."
        />
        <Switch
          checked={!isOn}
          onChange={(on) => setOn(!on)}
          label="The other way round"
          help="Turns the first."
        />
        <Switch checked disabled onChange={setOn} label="Disabled" />
        <Checkbox checked={isOn} onChange={setOn}>
          Delete the branch afterwards
        </Checkbox>
        <Checkbox checked disabled onChange={setOn}>
          Disabled
        </Checkbox>
        <TickBox aria-label="Select all" checked={false} isMixed onChange={() => setOn(!isOn)} />
      </div>
      <Field label="Branch">
        <Select value={branch} onChange={(event) => setBranch(event.target.value)}>
          <option value="main">main</option>
          <option value="develop">develop</option>
        </Select>
      </Field>
      <Field label="Person, with a search">
        <SearchableSelect
          value={person}
          options={options}
          placeholder="Nobody"
          emptyLabel="No matches"
          onChange={setPerson}
        />
      </Field>
      <Field label="Several people">
        <MultiSelect
          values={people}
          options={options}
          placeholder="Search people"
          emptyLabel="Nobody"
          onChange={setPeople}
        />
      </Field>
      <Field label="Empty">
        <SearchableSelect
          value={null}
          options={[]}
          placeholder="Nothing chosen"
          emptyLabel="Nothing to choose"
          onChange={setPerson}
        />
      </Field>
    </div>
  );
}
