/*
 * Shows the flags for work outside the agreed scope, as open groups or as a history of resolved
 * ones. An open row offers three ways out: link the work to an item, confirm that it is out of
 * scope, or dismiss the flag. Each goes through `resolve` to the same server call. The panel
 * itself keeps only the chosen tab; the flags come from the parent.
 */
import { useState } from "react";
import type { ScopeDocument, ScopeFlag } from "../../../common/records/scope.js";
import { CountBadge } from "../../kit/badge.js";
import { Button } from "../../kit/button.js";
import { EmptyList } from "../../kit/empty-list.js";
import { Pills } from "../../kit/pills.js";
import { server } from "../../kit/rpc.js";
import { dayTimeText } from "../../shell/dates.js";
import { ScopeNotice } from "../../shell/scope/scope-notice.js";
import { ScopeItemPicker } from "./scope-item-picker.js";
import {
  flagContextLine,
  flagOrigin,
  flagResolutionText,
  groupOpenFlags,
  resolvedFlags,
} from "./scope-texts.js";
import { useScopeChange } from "./use-scope-change.js";

interface OutOfScopePanelProps {
  slug: string;
  doc: ScopeDocument;
  /**
   * Open and resolved flags together. The panel separates them itself.
   */
  flags: readonly ScopeFlag[];
}

/** Work that doesn't seem to be part of what the client ordered. The user decides what to do about it. */
export function OutOfScopePanel({ slug, doc, flags }: OutOfScopePanelProps) {
  const [shown, show] = useState<"open" | "history">("open");
  const groups = groupOpenFlags(flags);
  // Gives both counts on the tabs: of 5 flags with 2 in the history, the labels read "Open (3)"
  // and "History (2)".
  const history = resolvedFlags(flags);
  // Depends on the chosen tab, so an empty history has its own sentence even while flags are open.
  const isEmpty = shown === "open" ? groups.length === 0 : history.length === 0;
  return (
    <div className="flex flex-col gap-5">
      <Pills
        label="Flags to show"
        isLabelHidden
        options={{ open: `Open (${flags.length - history.length})`, history: `History (${history.length})` }}
        value={shown}
        onChange={show}
      />
      {isEmpty && (
        <EmptyList>
          {shown === "open" ? "No work is flagged as out of scope." : "No flag has been resolved yet."}
        </EmptyList>
      )}
      {shown === "open"
        ? groups.map(({ title, hint, tone, flags: members }) => (
            <section key={title} aria-label={title} className="flex flex-col gap-2">
              <div className="flex flex-wrap items-center gap-x-2.5 gap-y-1">
                <CountBadge tone={tone}>{members.length}</CountBadge>
                <h3 className="font-semibold">{title}</h3>
                <p className="text-muted">{hint}</p>
              </div>
              <ul className="flex flex-col gap-2">
                {members.map((flag) => (
                  <OpenFlagRow key={flag.id} slug={slug} doc={doc} flag={flag} />
                ))}
              </ul>
            </section>
          ))
        : history.length > 0 && (
            <ul className="flex flex-col gap-2">
              {history.map((flag) => (
                <li key={flag.id} className={rowClasses}>
                  <FlagHead flag={flag} />
                  <p
                    className="font-medium"
                    title={flag.resolvedAt ? dayTimeText(flag.resolvedAt) : undefined}
                  >
                    {flagResolutionText(flag, doc)}
                  </p>
                  <p className="text-muted">{flag.reason}</p>
                </li>
              ))}
            </ul>
          )}
    </div>
  );
}

/**
 * Shared by open and resolved rows, so both look alike. The component above can use it because it
 * reads it only when it draws, after the module has loaded.
 */
const rowClasses =
  "flex flex-col gap-1.5 rounded-card border border-hairline bg-surface-1 px-4 py-3 wrap-anywhere";

/**
 * The top of a row, the same before and after the flag is resolved.
 */
function FlagHead({ flag }: { flag: ScopeFlag }) {
  return (
    <div>
      <p className="font-semibold">{flag.title}</p>
      <p className="text-label text-faint">{flagOrigin(flag)}</p>
    </div>
  );
}

/**
 * Taken from the input of the server call, so an action that the server doesn't know fails the
 * type check here.
 */
type Resolution = Parameters<typeof server.sow.resolveFlag.mutate>[0]["resolution"];

/**
 * Each row calls `useScopeChange` itself, so a running request disables only its own buttons, and
 * an error appears in the row it belongs to.
 */
function OpenFlagRow({ slug, doc, flag }: { slug: string; doc: ScopeDocument; flag: ScopeFlag }) {
  const [isPicking, setPicking] = useState(false);
  const { isBusy, error, run } = useScopeChange(slug);
  // The promise is dropped on purpose, as the row shows the outcome through `isBusy` and `error`.
  // `button` is the clicked button, and is left out if the choice came from the picker.
  const resolve = (resolution: Resolution, button?: HTMLElement) =>
    void run(() => server.sow.resolveFlag.mutate({ slug, flagId: flag.id, resolution }), button);
  // Can be empty, and then the row has no such line.
  const context = flagContextLine(flag, doc);
  return (
    <li className={rowClasses}>
      <FlagHead flag={flag} />
      <p className="text-muted">{flag.reason}</p>
      {context && <p>{context}</p>}
      {error && (
        <ScopeNotice tone="blocked" role="alert">
          {error}
        </ScopeNotice>
      )}
      <div className="flex flex-wrap gap-2 pt-1">
        <Button type="button" size="sm" disabled={isBusy} onClick={() => setPicking(true)}>
          Link to item…
        </Button>
        <Button
          type="button"
          size="sm"
          disabled={isBusy}
          onClick={({ currentTarget }) => resolve({ action: "out_confirmed" }, currentTarget)}
        >
          Confirm out of scope
        </Button>
        <Button
          type="button"
          variant="ghost"
          size="sm"
          disabled={isBusy}
          onClick={({ currentTarget }) => resolve({ action: "dismissed" }, currentTarget)}
        >
          Dismiss as false positive
        </Button>
      </div>
      {isPicking && (
        <ScopeItemPicker
          doc={doc}
          onClose={() => setPicking(false)}
          onPick={(itemId) => {
            // Closes the picker first, so that the row with its busy state or error is in view
            // while the request runs. Only this action carries an `itemId`, because linking needs
            // a target; the other two decide about the flag alone.
            setPicking(false);
            resolve({ action: "in_scope", itemId });
          }}
        />
      )}
    </li>
  );
}
