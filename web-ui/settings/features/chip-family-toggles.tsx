/*
 * Shows a family of chips as a list that folds open, with a switch for each chip.
 * ChipFamilyToggles holds the open state and the query, and Chips holds the search and the
 * switching. After a change, the family's library and catalog are invalidated, so the list and the
 * counts in the heading follow from newly read data and not from a local copy.
 */
import { useId, useState } from "react";
import { Icon } from "../../kit/icon.js";
import { cloudRead, type RpcInputs, type RpcOutputs, rpc } from "../../kit/rpc.js";
import { SearchInput } from "../../kit/search-input.js";
import { useSwitch } from "../../shell/features/use-switch.js";
import { ReadState } from "../../shell/read-state.js";
import { OwnSwitch } from "./own-switch.js";

type ChipFamily = RpcInputs["capabilities"]["library"]["family"];
type Chip = RpcOutputs["capabilities"]["library"]["capabilities"][number];

/** If there are more chips than this, the list has a search. */
const MAX_WITHOUT_SEARCH = 5;

/** Lists the chips of a family, each with a switch. They are loaded when the user opens the list. */
export function ChipFamilyToggles({ family, label }: { family: ChipFamily; label: string }) {
  const id = useId();
  const [isOpen, setOpen] = useState(false);
  // Nothing is requested while the list is closed, so a page with several families doesn't load
  // them all at once.
  const library = rpc.capabilities.library.useQuery({ family }, { ...cloudRead, enabled: isOpen });
  // The query can still hold data after the list is closed. Treating the chips as empty then
  // removes the counts from the heading.
  const chips = isOpen ? (library.data?.capabilities ?? []) : [];
  // Only an explicit false counts, because a missing value means that the user hasn't hidden the
  // chip. With 12 chips of which 2 are false, the heading says "12 available, 2 hidden for you".
  const hidden = chips.filter(({ userEnabled }) => userEnabled === false).length;
  return (
    <section className="rounded-card border border-hairline">
      <button
        type="button"
        aria-expanded={isOpen}
        aria-controls={id}
        className="flex w-full flex-wrap items-center gap-x-2 rounded-card px-4 py-3 text-left hover:bg-surface-2"
        onClick={() => setOpen(!isOpen)}
      >
        <Icon name={isOpen ? "chevron-down" : "chevron-right"} className="text-muted" />
        <span className="font-medium">{label}</span>
        {chips.length > 0 && (
          <span className="digits text-label text-muted">
            {`${chips.length} available${hidden > 0 ? `, ${hidden} hidden for you` : ""}`}
          </span>
        )}
      </button>
      <div id={id} hidden={!isOpen} className="px-4 pt-1 pb-4">
        {isOpen && (
          <ReadState query={library}>
            {({ capabilities }) => <Chips family={family} chips={capabilities} />}
          </ReadState>
        )}
      </div>
    </section>
  );
}

/**
 * Exists only while the list is open, so closing the list also clears the search.
 */
function Chips({ family, chips }: { family: ChipFamily; chips: readonly Chip[] }) {
  const [search, setSearch] = useState("");
  const cache = rpc.useUtils().capabilities;
  // All rows share this one switch, so a change to one chip marks the buttons of the whole family
  // as busy.
  const { isBusy, change } = useSwitch(() =>
    Promise.all([cache.library.invalidate({ family }), cache.catalog.invalidate({ family })]),
  );
  // Has to stay below the hooks, because React needs the same hooks in every render, whether or
  // not there are chips.
  if (chips.length === 0) {
    return <p className="text-muted">Nothing in this family.</p>;
  }
  // An empty search matches every chip, because each text includes the empty string. " SEO "
  // becomes "seo" and is looked for in the label and the id.
  const words = search.trim().toLowerCase();
  const shown = chips.filter(({ id, label }) =>
    [label, id].some((text) => text.toLowerCase().includes(words)),
  );
  return (
    <div className="flex flex-col gap-3">
      {chips.length > MAX_WITHOUT_SEARCH && (
        <SearchInput
          aria-label={`Search ${chips.length} chips`}
          placeholder={`Search ${chips.length} chips...`}
          value={search}
          onChange={setSearch}
        />
      )}
      {shown.length === 0 && <p className="text-muted">{`No chip matches "${search.trim()}".`}</p>}
      <ul className="flex flex-col gap-2">
        {shown.map(({ id, label, description, orgEnabled, userEnabled }) => (
          <OwnSwitch
            key={id}
            label={label}
            description={description}
            isOnForOrg={orgEnabled !== false}
            userEnabled={userEnabled}
            isBrief
            isBusy={isBusy}
            onChange={(enabled) => change({ id, enabled, level: "user" })}
          />
        ))}
      </ul>
    </div>
  );
}
