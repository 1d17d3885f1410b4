/*
 * Draws a site's status as a select that saves on each choice. The chosen value covers the site's
 * own status while the change runs, and is then dropped so that the list's data shows again.
 */
import { useState } from "react";
import { SITE_STATUSES } from "../../../common/records/deployed-site.js";
import { optionsOf, Select } from "../../kit/select.js";
import { changeSiteStatus, useIsStatusChanging } from "./site-changes.js";
import type { Site } from "./site-rules.js";

const choices = SITE_STATUSES.map((status) => ({ value: status, label: status }));

/** Lets the user choose a site's status, which decides whether the site can be updated. Saves at once. */
export function StatusCell({ site: { id, name, status } }: { site: Site }) {
  // Takes no site id, so a change under way disables the select in other rows too.
  const isChanging = useIsStatusChanging();
  const [chosen, setChosen] = useState<string | null>(null);
  // Undefined for a status outside the known ones, such as "parked". The select then gets an extra
  // option with an empty value that shows this status as it is.
  const shown = SITE_STATUSES.find((known) => known === (chosen ?? status));
  const choose = async (value: string) => {
    const next = SITE_STATUSES.find((known) => known === value);
    if (!next) return;
    setChosen(next);
    await changeSiteStatus(id, next);
    // Must wait for the change to end, otherwise the select would jump back to the old status
    // meanwhile.
    setChosen(null);
  };
  return (
    <Select
      aria-label={`Status of ${name}`}
      value={shown ?? ""}
      disabled={isChanging}
      onChange={({ target }) => void choose(target.value)}
    >
      {!shown && <option value="">{status}</option>}
      {optionsOf(choices)}
    </Select>
  );
}
