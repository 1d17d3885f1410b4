/*
 * Edits a project's documentation keywords in two modes, which depend on whether `proposals` is
 * null. While it is null, the user types a comma-separated text, which is saved through `onSave`.
 * Asking for suggestions first sends the pending text and then fetches proposals, which make the
 * field read-only and open a tick list. Applying turns the ticks into a complete keyword list and
 * saves that through the same `onSave`, while cancelling saves nothing. Both set `proposals` back
 * to null, which makes the field editable again.
 */
import { useState } from "react";
import { Badge } from "../badge.js";
import { Button } from "../button.js";
import { classNames } from "../class-names.js";
import { Field } from "../field.js";
import { Input } from "../input.js";
import { Spinner } from "../loading.js";
import { TickBox } from "../tick-box.js";
import { applyProposals, type KeywordProposal, summarizeProposals } from "./doc-keywords.js";
import { useSavedChoice } from "./saved-choice.js";
import { useSavedText } from "./saved-field.js";
import type { SavedText, SavedTextRules } from "./saved-text.js";

/** With this many dependencies or more, there is a search field. */
const MIN_SEARCHED = 6;

export interface DocKeywordsEditorProps {
  keywords: readonly string[];
  label?: string;
  /** The field's text, from a `SavedTexts`. */
  text: SavedText;
  /**
   * Called with the keywords, separated by commas. `began` is their text before the change. Must not resolve before
   * `keywords` has the new value.
   */
  onSave: SavedTextRules["save"];
  /** Compares the keywords with the project's dependencies and returns proposals. */
  onSuggest: () => Promise<KeywordProposal[]>;
}

/** Lets the user edit the libraries whose documentation agents look up. Saves when the user leaves the field. */
export function DocKeywordsEditor(props: DocKeywordsEditorProps) {
  const { keywords, label = "Documentation keywords (project-wide)", onSave, onSuggest } = props;
  const text = useSavedText(keywords.join(", "), onSave, props.text);
  const [proposals, setProposals] = useState<KeywordProposal[] | null>(null);
  // Suggest, apply and cancel all run through this one action, and what their work resolves to
  // becomes the new `proposals`. If the work rejects, `setProposals` isn't reached, so an open
  // list stays open with its ticks.
  const action = useSavedChoice(async (work: () => Promise<KeywordProposal[] | null>) =>
    setProposals(await work()),
  );
  // The text goes first, so that the proposals are based on what the user has just typed. If
  // `send` resolves to false, nothing is requested and the list stays closed.
  const suggest = () => action.choose(async () => ((await text.send()) ? onSuggest() : null));
  const apply = (list: string[]) =>
    action.choose(async () => {
      // Rebuilds the old text from the proposals and not from `keywords`, because the user's ticks
      // refer to the keywords that were compared. Additions have null as `current` and drop out:
      // "react 18", null and "vue 3" give "react 18, vue 3".
      const began = (proposals ?? []).flatMap(({ current }) => current ?? []);
      await onSave(list.join(", "), began.join(", "));
      return null;
    });
  return (
    <div className="flex flex-col gap-3">
      <Field
        label={label}
        error={text.error ?? action.error}
        hint="Comma-separated. The Docs Service pre-warms these and Claude looks up current docs for each before starting every task in this project."
      >
        <Input
          {...text.control}
          readOnly={proposals !== null}
          placeholder="react 19, laravel 12, tailwindcss 4"
          onKeyDown={(event) => {
            // Enter leaves the field, which saves it. An Enter that only confirms an input
            // method's composition must not do that.
            if (event.key === "Enter" && !event.nativeEvent.isComposing) event.currentTarget.blur();
          }}
        />
      </Field>
      {proposals ? (
        <Proposals
          proposals={proposals}
          isBusy={action.isSaving}
          onApply={apply}
          onCancel={() => action.choose(async () => null)}
        />
      ) : (
        <Button size="sm" type="button" disabled={action.isSaving} onClick={suggest} className="self-start">
          {action.isSaving && <Spinner />} Suggest updates
        </Button>
      )}
    </div>
  );
}

interface ProposalsProps {
  proposals: KeywordProposal[];
  isBusy: boolean;
  onApply: (keywords: string[]) => void;
  onCancel: () => void;
}

function Proposals({ proposals, isBusy, onApply, onCancel }: ProposalsProps) {
  // Holds the proposal objects themselves, so a tick is found by identity and `proposals` must
  // keep the same objects while the list is open. The defaults are read only on mount.
  const [ticked, setTicked] = useState(() => new Set(proposals.filter((row) => row.defaultChecked)));
  const [search, setSearch] = useState("");
  const own = proposals.filter(({ kind }) => kind !== "add");
  const additions = proposals.filter(({ kind }) => kind === "add");
  // The search only narrows what is visible. A ticked addition that it hides stays ticked and is
  // still applied, because `applyProposals` gets all `proposals`. An empty search matches every
  // addition.
  const shown = additions.filter(({ proposed }) =>
    proposed.toLowerCase().includes(search.trim().toLowerCase()),
  );
  // Used for both lists. A toggle builds a new Set, because React wouldn't render again for the
  // same one.
  const row = (proposal: KeywordProposal) => (
    <ProposalRow
      key={`${proposal.kind} ${proposal.current} ${proposal.proposed}`}
      proposal={proposal}
      isTicked={ticked.has(proposal)}
      onToggle={() =>
        setTicked(
          ticked.has(proposal)
            ? new Set([...ticked].filter((other) => other !== proposal))
            : new Set([...ticked, proposal]),
        )
      }
    />
  );
  return (
    <div className="flex flex-col gap-3 rounded-card border border-hairline p-3">
      <p className="flex flex-wrap gap-x-3 text-muted">
        <span>{summarizeProposals(proposals)}</span>
        {own.length > 0 && <span className="text-faint">Unchecked keywords are removed.</span>}
      </p>
      {own.length > 0 && <div>{own.map(row)}</div>}
      {additions.length > 0 && (
        <details>
          <summary className="rounded-control text-muted hover:text-ink">
            {`Add from dependencies (${additions.length})`}
          </summary>
          {additions.length >= MIN_SEARCHED && (
            <Input
              type="search"
              value={search}
              placeholder="Filter dependencies"
              aria-label="Filter dependencies"
              onChange={(event) => setSearch(event.target.value)}
              className="my-2"
            />
          )}
          <div className="max-h-64 overflow-y-auto">{shown.map(row)}</div>
        </details>
      )}
      <div className="flex gap-2">
        <Button
          size="sm"
          type="button"
          variant="primary"
          disabled={isBusy}
          onClick={() => onApply(applyProposals(proposals, (proposal) => ticked.has(proposal)))}
        >
          Apply
        </Button>
        <Button size="sm" type="button" variant="ghost" onClick={onCancel}>
          Cancel
        </Button>
      </div>
    </div>
  );
}

interface ProposalRowProps {
  proposal: KeywordProposal;
  isTicked: boolean;
  onToggle: () => void;
}

/**
 * The label encloses the tick box, so a click on the text toggles it too. An unticked stale
 * keyword is struck through, because applying drops it.
 */
function ProposalRow({ proposal, isTicked, onToggle }: ProposalRowProps) {
  const { kind, current, proposed, reason } = proposal;
  return (
    <label className="flex min-h-8 cursor-pointer items-center gap-2 py-1">
      <TickBox checked={isTicked} onChange={onToggle} />
      <span className="min-w-0">
        <span className="flex flex-wrap items-center gap-x-2">
          {kind === "update" && (
            <>
              <s className="text-faint">{current}</s> →
            </>
          )}
          <span className={classNames(kind === "stale" && !isTicked && "text-faint line-through")}>
            {proposed}
          </span>
          {kind === "update" && <Badge tone="accent">Update</Badge>}
          {kind === "stale" && <Badge tone="warn">Not found</Badge>}
        </span>
        <span className="block text-label text-faint">{reason}</span>
      </span>
    </label>
  );
}
