/*
 * Reads the saved scope for one slug and shows it under three tabs, together with a failure
 * message when the read fails. ScopeView owns the query and the chosen tab, and mounts ScopePanels
 * once data has arrived. ScopePanels turns that data into the three panels and reports tab changes
 * back through onTab, so an empty panel can send the user to the upload tab. Panels are created on
 * first visit and afterwards hidden rather than removed.
 */
import { useRef, useState } from "react";
import type { ScopeRecord, ScopeState } from "../../../common/records/scope.js";
import { formatScopeDate } from "../../../common/scope/dates.js";
import { Button } from "../../kit/button.js";
import { counted } from "../../kit/counted.js";
import { Spinner } from "../../kit/loading.js";
import { useReadFailure } from "../../kit/read-failure.js";
import { cloudRead, rpc } from "../../kit/rpc.js";
import { ScreenColumn } from "../../kit/screen-column.js";
import { ScreenHeader } from "../../kit/screen-header.js";
import { Tabs } from "../../kit/tabs.js";
import { TextWithSettingsPaths } from "../../kit/text-with-settings-paths.js";
import { Delayed } from "../../shell/on-demand.js";
import { refusalCode } from "../../shell/refusal.js";
import { ScopeNotice } from "../../shell/scope/scope-notice.js";
import { reviewOfSaved } from "../../shell/scope/scope-work.js";
import { OutOfScopePanel } from "./out-of-scope-panel.js";
import { ScopeChecklist } from "./scope-checklist.js";
import { ScopeEmptyState } from "./scope-empty-state.js";
import { ScopeReviewPanel } from "./scope-review-panel.js";
import { milestoneWarnings } from "./scope-texts.js";

export type ScopeTab = "checklist" | "out-of-scope" | "review";

/**
 * The initialTab prop only seeds the state in ScopeView, so changing it on a mounted view does not
 * switch tabs. Null means that no tab was asked for and the default applies.
 */
export interface ScopeViewProps {
  slug: string;
  initialTab: ScopeTab | null;
  onBack: () => void;
}

/** Returns the chosen tab. Defaults to the checklist, or to the upload if there is no scope yet. */
const scopeInitialTab = (chosen: ScopeTab | null, hasScope: boolean): ScopeTab =>
  chosen ?? (hasScope ? "checklist" : "review");

/** The scope that was agreed with the client, and how much of it is done. */
export function ScopeView({ slug, initialTab, onBack }: ScopeViewProps) {
  // Without retries a failed read is reported at once, and the user repeats it with the Try again
  // button.
  const query = rpc.sow.get.useQuery({ slug }, { ...cloudRead, retry: false });
  const failure = useReadFailure(query);
  // This refusal gets plain muted text without a retry button, as long as no data is held. Other
  // failures, and this one when data is present, get the blocked notice with the button, and the
  // panels stay visible below it.
  const isNotSetUp = refusalCode(query.error) === "PRECONDITION_FAILED";
  const state = query.data;
  // Stays null until a tab is picked, so the default is worked out again on each render. Once a
  // first scope has been saved and reloaded, a user who never picked a tab moves from "review" to
  // "checklist".
  const [chosen, choose] = useState(initialTab);
  const active = scopeInitialTab(chosen, !!state?.scope);
  // Undefined until the data arrives. The tabs that print this count are rendered only when state
  // exists, so the label then holds a number: two open flags and one in another state give "Out of
  // Scope (2)".
  const openFlags = state?.flags.filter((flag) => flag.state === "open").length;
  const tabs = [
    { key: "checklist", label: "Checklist" },
    { key: "out-of-scope", label: `Out of Scope (${openFlags})` },
    { key: "review", label: "Upload / Review" },
  ] as const;
  return (
    <div className="flex min-h-0 flex-1 flex-col">
      <ScreenHeader
        title="Scope"
        hint={state?.scope && savedLine(state.scope)}
        onBack={onBack}
        tabs={state && <Tabs tabs={tabs} active={active} onChange={choose} className="border-b-0" />}
      />
      <ScreenColumn width="table">
        {failure &&
          (isNotSetUp && !state ? (
            <p className="text-muted">
              <TextWithSettingsPaths>{failure}</TextWithSettingsPaths>
            </p>
          ) : (
            <ScopeNotice tone="blocked" role="alert">
              <div className="flex flex-wrap items-center gap-3">
                <p>
                  <TextWithSettingsPaths>{failure}</TextWithSettingsPaths>
                </p>
                <Button type="button" size="sm" onClick={() => void query.refetch()}>
                  Try again
                </Button>
              </div>
            </ScopeNotice>
          ))}
        {state ? (
          <ScopePanels slug={slug} state={state} active={active} onTab={choose} />
        ) : (
          !failure && (
            <Delayed>
              <Spinner />
            </Delayed>
          )
        )}
      </ScreenColumn>
    </div>
  );
}

/**
 * Builds the header hint from the saved record, in the form "plan.pdf · 12 items · saved by … on
 * …". The caller must check for a scope first, because every part comes from the record.
 */
function savedLine({ fileName, doc, savedBy, savedAt }: ScopeRecord): string {
  return `${fileName} · ${counted(doc.items.length, "item")} · saved by ${savedBy} on ${formatScopeDate(savedAt)}`;
}

interface ScopePanelsProps {
  slug: string;
  state: ScopeState;
  active: ScopeTab;
  onTab: (tab: ScopeTab) => void;
}

/**
 * Needs loaded state, but state.scope may still be null. In that case the first two tabs show the
 * empty state and the review panel gets a null review.
 */
function ScopePanels({ slug, state, active, onTab }: ScopePanelsProps) {
  const { scope, links, flags, status } = state;
  // Panels stay mounted once they were shown, so that they keep their scroll position and open sections.
  const seen = useRef(new Set<ScopeTab>());
  // Must run before the panels are mapped below, or a newly chosen tab would be missing from its
  // first render. A ref is enough, because the change of active already causes the render. Nothing
  // is ever deleted from the set, so a tab visited once stays in the page with the hidden
  // attribute.
  seen.current.add(active);
  // Derived from the saved scope on each render and shared by the checklist and the review panel,
  // so both work from the same review.
  const review = scope ? reviewOfSaved(slug, scope) : null;
  const empty = <ScopeEmptyState onUpload={() => onTab("review")} />;
  const panels = {
    checklist:
      scope && review ? (
        <ScopeChecklist slug={slug} scope={scope} links={links} status={status} review={review} />
      ) : (
        empty
      ),
    "out-of-scope": scope ? <OutOfScopePanel slug={slug} doc={scope.doc} flags={flags} /> : empty,
    review: <ScopeReviewPanel slug={slug} state={state} review={review} />,
  };
  return (
    <>
      {scope &&
        milestoneWarnings(scope.doc, status).map(({ id, isLate, title, items }) => (
          <ScopeNotice key={id} tone={isLate ? "blocked" : "warn"} role="alert" title={title}>
            <p className="line-clamp-3" title={items}>
              {items}
            </p>
          </ScopeNotice>
        ))}
      {(["checklist", "out-of-scope", "review"] as const).map(
        (key) =>
          seen.current.has(key) && (
            <div key={key} hidden={key !== active}>
              {panels[key]}
            </div>
          ),
      )}
    </>
  );
}
