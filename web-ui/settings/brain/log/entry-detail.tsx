/*
 * Shows one entry with its sources and history, and lets the user edit, remove or erase it. The
 * outer component keeps the trail of opened entries and reads the last one; the inner page renders
 * it and holds the state of the editor, the dialogs and the result banner. Links in the history
 * add to the trail, and the back button walks it in reverse until it closes the view. Results stay
 * on the page as a banner, except after erasing, which leaves the page and shows a toast.
 */
import { useLayoutEffect, useRef, useState } from "react";
import type { BrainLogEntry, BrainLogEvent } from "../../../../common/records/brain-log.js";
import { Button } from "../../../kit/button.js";
import { Icon } from "../../../kit/icon.js";
import { cloudRead, rpc } from "../../../kit/rpc.js";
import { showToast } from "../../../kit/toast-store.js";
import { dayTimeText } from "../../../shell/dates.js";
import { ReadState } from "../../../shell/read-state.js";
import { brainOriginLabels, eventTimeLabel } from "../labels.js";
import { scopeName } from "../scopes.js";
import { EntryEditor, useEntryDraft } from "./entry-editor.js";
import { BrainLogEventRow } from "./event-row.js";
import { actorText, eventTitleLine } from "./event-texts.js";
import { NOT_A_MEMBER, removalLine } from "./removal-texts.js";
import { RemoveEntryDialog } from "./remove-entry-dialog.js";
import { EraseEntryDialog, RemovedEntryActions } from "./removed-entry-actions.js";
import { EventSourceLine, SourceLabel } from "./source-label.js";
import { StatusBanner } from "./status-banner.js";
import { useFactAllows } from "./use-fact-allows.js";

interface BrainLogEntryDetailProps {
  id: string;
  onClose: () => void;
  /** Called when entries were removed from the brain. */
  onGone: (ids: string[]) => void;
  /** Called just before a text is erased, so that the caller can remove copies of it from the screen. */
  onErase: () => void;
}

/** Shows an entry of the brain with its history. It replaces the list that it was opened from. */
export function BrainLogEntryDetail({ id, onClose, onGone, onErase }: BrainLogEntryDetailProps) {
  // The ids that the user went through, with the one on the screen last. Opening B from A gives
  // [A, B], going back gives [A], and going back again closes the view. The `id` prop is read only
  // on the first render.
  const [stack, setStack] = useState([id]);
  // The stack never gets empty, because going back at the last id closes the view instead. The
  // fallback is there for the type of `at`.
  const top = stack.at(-1) ?? id;
  const query = rpc.brainLog.entry.useQuery({ id: top }, cloudRead);
  const page = useRef<HTMLDivElement>(null);
  // biome-ignore lint/correctness/useExhaustiveDependencies: scrolls to the top of each entry.
  useLayoutEffect(() => void page.current?.scrollIntoView({ block: "start" }), [top]);
  const goBack = () => (stack.length > 1 ? setStack(stack.slice(0, -1)) : onClose());
  return (
    <div ref={page} className="flex scroll-mt-4 flex-col gap-4">
      <Button type="button" variant="ghost" size="sm" className="self-start" data-way-back onClick={goBack}>
        <Icon name="chevron-left" className="size-3" />
        Back
      </Button>
      <ReadState query={query}>
        {({ entry, events }) => (
          <BrainLogEntryPage
            key={entry.id}
            entry={entry}
            events={events}
            isOutdated={query.isError}
            onOpen={(other) => setStack([...stack, other])}
            onGone={onGone}
            onErase={onErase}
            onErased={(text) => {
              // Going back takes the page off the screen together with its banner, so the text is
              // shown as a toast.
              showToast(text, "success");
              goBack();
            }}
          />
        )}
      </ReadState>
    </div>
  );
}

interface BrainLogEntryPageProps {
  entry: BrainLogEntry;
  events: readonly BrainLogEvent[];
  /** Whether reading the entry again has failed. It then can't be changed here, because it may be out of date. */
  isOutdated: boolean;
  onOpen: (id: string) => void;
  onGone: (ids: string[]) => void;
  onErase: () => void;
  /**
   * Called with the result text once the entry is erased. The page has nothing left to show then,
   * so the parent goes back.
   */
  onErased: (text: string) => void;
}

const statusWords = { active: "In use", archived: "Archived", superseded: "Replaced", blocked: "Removed" };
const kindWords = { gmail: "email", gemini: "meeting notes", drive: "document" };

/**
 * The parent gives this component the entry's id as its key. Each entry thus starts with its own
 * state, and no open dialog, editor or banner carries over from the one before.
 */
function BrainLogEntryPage(props: BrainLogEntryPageProps) {
  const { entry, events, isOutdated, onOpen, onGone, onErase, onErased } = props;
  const { id, title, body, status, canModify } = entry;
  const projects = rpc.brain.projects.useQuery(undefined, cloudRead).data;
  const nameOf = (slug: string | null) => scopeName(projects, slug);
  // Compares the kept draft with the stored texts. If they differ, the editor is open from the
  // start, so that unsaved edits are in view. Later changes to this value neither open nor close
  // the editor.
  const isEdited = useEntryDraft(id, { title, body }).isChanged;
  const [isEditing, setEditing] = useState(isEdited);
  const [isSaving, setSaving] = useState(false);
  const [isRemoving, setRemoving] = useState(false);
  const [isErasing, setErasing] = useState(false);
  const [result, setResult] = useState<{ text: string; failed: boolean } | null>(null);
  // The time of the oldest event in milliseconds. Times that can't be parsed are filtered out,
  // because a single NaN would make the whole minimum NaN. The current time is always among the
  // values, so an empty history gives now and not Infinity.
  const earliest = Math.min(...events.map(({ at }) => Date.parse(at)).filter(Number.isFinite), Date.now());
  const allows = useFactAllows(events, earliest);

  // Each block is the reason why a button is disabled, or null if it may be used. An archived
  // entry can be removed but not edited. For an active entry that the user may not change, both
  // reasons are the same text, and the Set further down shows it once.
  const changeBlock = canModify ? null : NOT_A_MEMBER;
  const editBlock = status === "active" ? changeBlock : "Only an entry that is in use can be edited.";
  const facts = [
    statusWords[status],
    nameOf(entry.scope === "org" ? null : entry.project),
    entry.type,
    brainOriginLabels[entry.addedBy],
    dayTimeText(entry.createdAt),
    entry.pinned && "pinned",
  ];
  // True if nothing in the history explains why the entry is archived. An event explains it if it
  // archived the entry, or if it is a replacement whose `matchId` is this entry, meaning that
  // another one took its place. This also keeps "No history yet." from showing next to the archive
  // line.
  const isArchiveUntold =
    status === "archived" &&
    !events.some(({ action, matchId }) => action === "archived" || (action === "replaced" && matchId === id));
  return (
    <article className="flex flex-col gap-4">
      {result && <StatusBanner failed={result.failed}>{result.text}</StatusBanner>}
      <header className="flex flex-wrap items-start justify-between gap-3">
        <h3 className="min-w-0 flex-1 basis-60 text-title wrap-anywhere">{title}</h3>
        {status === "blocked" ? (
          <RemovedEntryActions
            entry={entry}
            disabled={isOutdated}
            onErase={() => setErasing(true)}
            onBegin={() => setResult(null)}
            onDone={(text) => setResult({ text, failed: false })}
            onFailed={(text) => setResult({ text, failed: true })}
          />
        ) : (
          <span className="flex gap-2">
            <Button
              type="button"
              size="sm"
              disabled={editBlock !== null || isEditing || isOutdated}
              onClick={() => setEditing(true)}
            >
              Edit
            </Button>
            <Button
              type="button"
              size="sm"
              disabled={changeBlock !== null || isEditing || isOutdated}
              onClick={() => setRemoving(true)}
            >
              Remove
            </Button>
          </span>
        )}
      </header>
      <div className="flex flex-col gap-1 text-label text-muted">
        <p>{facts.filter(Boolean).join(" · ")}</p>
        {status === "blocked" ? (
          <>
            <p>{removalLine(entry)}</p>
            {entry.removed?.reason && <p>Reason: {entry.removed.reason}</p>}
          </>
        ) : (
          [...new Set([editBlock, changeBlock])].map((block) => block && <p key={block}>{block}</p>)
        )}
      </div>
      {isEditing ? (
        <EntryEditor
          id={id}
          stored={{ title, body }}
          place={null}
          brain={null}
          bodyLabel="Text"
          bodyRows={8}
          isBusy={isSaving}
          onBusy={setSaving}
          onClose={() => setEditing(false)}
        />
      ) : (
        <p className="whitespace-pre-line wrap-anywhere">{body}</p>
      )}
      {entry.sources.length > 0 && (
        <section aria-label="Sources" className="flex flex-col gap-1">
          <h4 className="font-semibold">Sources</h4>
          {entry.sources.map((source) => (
            <p key={source.key}>
              <SourceLabel
                title={source.title}
                kind={kindWords[source.kind]}
                date={source.date}
                url={source.url}
              />
            </p>
          ))}
        </section>
      )}
      <section aria-label="History">
        <h4 className="font-semibold">History</h4>
        {isArchiveUntold && <p className="text-muted">Archived. The time was not recorded.</p>}
        {events.length === 0 && !isArchiveUntold && <p className="text-muted">No history yet.</p>}
        <ul>
          {events.map((event) => (
            <BrainLogEventRow
              key={event.id}
              fact={event}
              title={event.title === null || event.title === title ? null : eventTitleLine(event)}
              by={`${actorText(event)} · ${eventTimeLabel(event)}`}
              openId={id}
              nameOf={nameOf}
              allows={allows}
              onOpen={onOpen}
            >
              <EventSourceLine event={event} />
            </BrainLogEventRow>
          ))}
        </ul>
      </section>
      {isErasing && (
        <EraseEntryDialog
          entry={entry}
          onClose={() => setErasing(false)}
          onErase={onErase}
          onErased={onErased}
          onFailed={(text) => setResult({ text, failed: true })}
        />
      )}
      {isRemoving && (
        <RemoveEntryDialog
          entry={entry}
          onClose={() => setRemoving(false)}
          onGone={onGone}
          onErase={() => {
            // Both calls are needed: the first clears what this page keeps about allowed facts,
            // the second lets the caller remove its own copies of the text.
            allows?.forget();
            onErase();
          }}
          onDone={(text, isErased) => {
            setRemoving(false);
            // The dialog can end in a plain removal or in an erasure. After a removal the entry
            // can still be shown, so the page stays and gets a banner. After an erasure the parent
            // leaves the page.
            if (isErased) onErased(text);
            else setResult({ text, failed: false });
          }}
        />
      )}
    </article>
  );
}
