import { useRef, useState } from "react";
import type { ScopeRecord, ScopeState } from "../../../common/records/scope.js";
import { formatScopeDate } from "../../../common/scope/dates.js";
import { Button } from "../../kit/button.js";
import { counted } from "../../kit/counted.js";
import { Icon } from "../../kit/icon.js";
import { Spinner } from "../../kit/loading.js";
import { useReadFailure } from "../../kit/read-failure.js";
import { cloudRead, rpc } from "../../kit/rpc.js";
import { Tabs } from "../../kit/tabs.js";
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

export interface ScopeViewProps {
  slug: string;
  initialTab: ScopeTab | null;
  onBack: () => void;
}

/** The chosen tab; else where there is something to see or to do. */
const scopeInitialTab = (chosen: ScopeTab | null, hasScope: boolean): ScopeTab =>
  chosen ?? (hasScope ? "checklist" : "review");

/** What was agreed with the client, and what of it is done. */
export function ScopeView({ slug, initialTab, onBack }: ScopeViewProps) {
  const query = rpc.sow.get.useQuery({ slug }, { ...cloudRead, retry: false });
  const failure = useReadFailure(query);
  const isNotSetUp = refusalCode(query.error) === "PRECONDITION_FAILED";
  const state = query.data;
  return (
    <div className="flex min-h-0 flex-1 flex-col">
      <div className="flex h-10 shrink-0 items-center border-b border-hairline px-2">
        <Button type="button" variant="ghost" size="sm" title="Back to board" onClick={onBack}>
          <Icon name="chevron-left" className="size-3" />
          Back to Board
        </Button>
      </div>
      <div className="min-h-0 flex-1 overflow-y-auto">
        <div className="mx-auto flex max-w-300 flex-col gap-4 px-5 pt-5 pb-16">
          <div>
            <h2 className="text-display">Scope</h2>
            {state?.scope && <p className="text-muted wrap-anywhere">{savedLine(state.scope)}</p>}
          </div>
          {failure &&
            (isNotSetUp && !state ? (
              <p className="text-muted">{failure}</p>
            ) : (
              <ScopeNotice tone="blocked" role="alert">
                <div className="flex flex-wrap items-center gap-3">
                  <p>{failure}</p>
                  <Button type="button" size="sm" onClick={() => void query.refetch()}>
                    Try again
                  </Button>
                </div>
              </ScopeNotice>
            ))}
          {state ? (
            <ScopePanels slug={slug} state={state} initialTab={initialTab} />
          ) : (
            !failure && (
              <Delayed>
                <Spinner />
              </Delayed>
            )
          )}
        </div>
      </div>
    </div>
  );
}

function savedLine({ fileName, doc, savedBy, savedAt }: ScopeRecord): string {
  return `${fileName} · ${counted(doc.items.length, "item")} · saved by ${savedBy} on ${formatScopeDate(savedAt)}`;
}

interface ScopePanelsProps {
  slug: string;
  state: ScopeState;
  initialTab: ScopeTab | null;
}

function ScopePanels({ slug, state, initialTab }: ScopePanelsProps) {
  const { scope, links, flags, status } = state;
  const [chosen, choose] = useState(initialTab);
  const active = scopeInitialTab(chosen, scope !== null);
  // A panel that was shown keeps its place and what was opened in it.
  const seen = useRef(new Set<ScopeTab>());
  seen.current.add(active);
  const review = scope ? reviewOfSaved(slug, scope) : null;
  const openFlags = flags.filter((flag) => flag.state === "open").length;
  const empty = <ScopeEmptyState onUpload={() => choose("review")} />;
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
      <Tabs
        tabs={[
          { key: "checklist", label: "Checklist" },
          { key: "out-of-scope", label: `Out of Scope (${openFlags})` },
          { key: "review", label: "Upload / Review" },
        ]}
        active={active}
        onChange={choose}
      />
      {(["checklist", "out-of-scope", "review"] as const).map(
        (key) =>
          seen.current.has(key) && (
            <div key={key} hidden={key !== active} className="pt-2">
              {panels[key]}
            </div>
          ),
      )}
    </>
  );
}
