/*
 * Draws the registry tab: the search and status controls, the counts, the form for a new site and
 * the table. One query feeds them all, and its data is undefined until the first read succeeds.
 * The controls show the current filter at once, while the table gets a deferred copy of it. The
 * toolbar button and the button of the empty list open the same form through one shared flag.
 */
import { useDeferredValue, useRef, useState } from "react";
import { Button } from "../../kit/button.js";
import { EmptyList } from "../../kit/empty-list.js";
import { useKeptFocus } from "../../kit/kept-focus.js";
import { onePress } from "../../kit/one-press.js";
import { useReadFailure } from "../../kit/read-failure.js";
import { cloudRead, rpc } from "../../kit/rpc.js";
import { SearchInput } from "../../kit/search-input.js";
import { optionsOf, Select } from "../../kit/select.js";
import { ReadState } from "../../shell/read-state.js";
import { DeployTargetsLine } from "../deploy/deploy-targets-line.js";
import { RegisterSiteForm } from "./register-site-form.js";
import { type SiteFilter, statusChoices, statusCountsText } from "./site-rules.js";
import { SitesTable } from "./sites-table.js";

/**
 * Candidates and retired sites stay out of sight until the user picks another status.
 */
const FIRST: SiteFilter = { status: "deployed", search: "" };

/** The team's list of client websites. Each site is edited in its row. */
export function SiteTab() {
  const sites = rpc.coworker.listDeployedSites.useQuery(undefined, cloudRead);
  // Without the list, there is nothing to search, and a site can't be registered.
  const isUnavailable = useReadFailure(sites) !== null && !sites.data;
  // Each change must set a new object, as the spreads below do. The table compares filters by
  // identity, and lets go of the rows it held for the user only when it gets a different object.
  const [filter, setFilter] = useState(FIRST);
  // Deferred, so that typing isn't slowed down by drawing hundreds of rows.
  const drawnFilter = useDeferredValue(filter);
  // The form is also hidden while the list is unavailable, but this flag stays set, so the form
  // comes back once the list can be read.
  const [isRegistering, setRegistering] = useState(false);
  const element = useRef<HTMLDivElement>(null);
  useKeptFocus(element);
  // Two cases of "nothing to show" are kept apart here. If the registry itself is empty, the user
  // is offered to register a site. If there are sites but none matches the filter, the table is
  // still drawn and shows its own text. A failed read that leaves earlier data in place hides
  // neither the controls nor the counts.
  return (
    <div ref={element} tabIndex={-1} className="flex flex-col gap-3 outline-none">
      {!isUnavailable && (
        <div className="flex flex-wrap items-center gap-2">
          <div className="max-w-88 min-w-0 flex-1 basis-56">
            <SearchInput
              value={filter.search}
              aria-label="Search sites"
              placeholder="Search name, client, URL or path"
              onChange={(search) => setFilter({ ...filter, search })}
            />
          </div>
          <div className="basis-44">
            <Select
              aria-label="Status"
              value={filter.status}
              onChange={({ target }) => setFilter({ ...filter, status: target.value })}
            >
              {optionsOf(statusChoices(sites.data))}
            </Select>
          </div>
          {/* Must be one button for both, otherwise a press would move the focus to the search field. */}
          <Button
            type="button"
            variant={isRegistering ? undefined : "primary"}
            size="sm"
            className="ml-auto"
            aria-expanded={isRegistering}
            data-way-back={isRegistering || undefined}
            onClick={onePress(() => setRegistering(!isRegistering))}
          >
            {isRegistering ? "Cancel" : "Register a site"}
          </Button>
        </div>
      )}
      {sites.data && (
        <div className="text-muted">
          <p>{statusCountsText(sites.data)}. Status decides whether a site can be updated from the board.</p>
          <DeployTargetsLine sites={sites.data} />
        </div>
      )}
      {isRegistering && !isUnavailable && <RegisterSiteForm onDone={() => setRegistering(false)} />}
      <ReadState query={sites} waiting="Loading…">
        {(rows) =>
          rows.length === 0 ? (
            <EmptyList
              action={
                !isRegistering && (
                  <Button type="button" size="sm" onClick={() => setRegistering(true)}>
                    Register a site
                  </Button>
                )
              }
            >
              Nothing registered yet. Registering a site writes its dna.json, pushes it, and then records the
              row.
            </EmptyList>
          ) : (
            <SitesTable sites={rows} filter={drawnFilter} />
          )
        }
      </ReadState>
    </div>
  );
}
