/*
 * Lets the user remove or erase one entry, together with similar entries that the user ticks. The
 * dialog holds the form state, and `requestsFor` turns it into one or two requests that go to
 * `useEntryRemoval`. `RemovalDialog` shows the outcome and calls `onSend` again with the leftover
 * ids, so a first attempt and a retry take the same path. The similar entries are read up front
 * and kept for as long as the dialog is open. `SourceChoice` offers to block one source of the
 * entry and lists the other entries from it on demand.
 */
import { skipToken } from "@tanstack/react-query";
import { useState } from "react";
import type { BrainLogEntry, BrainLogRemoval } from "../../../../common/records/brain-log.js";
import { counted } from "../../../kit/counted.js";
import { errorSentence } from "../../../kit/error-sentence.js";
import { Failure } from "../../../kit/failure.js";
import { Field } from "../../../kit/field.js";
import { Input } from "../../../kit/input.js";
import { LinkButton } from "../../../kit/link-button.js";
import { cloudRead, rpc } from "../../../kit/rpc.js";
import { TickBox } from "../../../kit/tick-box.js";
import { dayText } from "../../../shell/dates.js";
import { brainOriginLabels } from "../labels.js";
import { scopeName } from "../scopes.js";
import { EraseFields } from "./erase-fields.js";
import { RemovalDialog } from "./removal-dialog.js";
import { isEraseWord } from "./removal-texts.js";
import { useEntryRemoval } from "./use-entry-removal.js";

interface RemoveEntryDialogProps {
  entry: BrainLogEntry;
  onClose: () => void;
  onGone: (ids: string[]) => void;
  /**
   * Called at each send of an erasure, before the requests go out.
   */
  onErase: () => void;
  onDone: (text: string, isErased: boolean) => void;
}

/**
 * Removes an entry from the brain. The user can also erase its text, remove similar entries, and block the emails and
 * documents that it came from.
 */
export function RemoveEntryDialog(props: RemoveEntryDialogProps) {
  const { entry, onClose, onGone, onErase, onDone } = props;
  const [isErase, setErase] = useState(false);
  const [word, setWord] = useState("");
  const [reason, setReason] = useState("");
  const [sources, setSources] = useState<ReadonlySet<string>>(new Set());
  const [alike, setAlike] = useState<ReadonlySet<string>>(new Set());
  // Set at the first send and not reset, so the search for similar entries stays off for the rest
  // of the dialog's life, even if the send fails.
  const [wasSent, setSent] = useState(false);
  const projects = rpc.brain.projects.useQuery(undefined, cloudRead).data;
  const similar = rpc.brainLog.similar.useQuery(wasSent ? skipToken : { id: entry.id }, {
    ...cloudRead,
    // The list of similar entries must not change while the dialog is open, because the user is choosing from it.
    staleTime: Number.POSITIVE_INFINITY,
  });
  // Keeps the last list that was read, because `similar.data` can become undefined once the query
  // is skipped, and the titles are still needed to report leftovers. Setting state during render
  // is allowed here because the comparison ends it after one extra pass.
  const [found, keepFound] = useState(similar.data);
  if (similar.data && similar.data !== found) keepFound(similar.data);
  const others = found?.similar ?? [];
  // Falls back to the id, so a leftover entry always has something to be listed by.
  const titleOf = (id: string) =>
    id === entry.id ? entry.title : (others.find((other) => other.id === id)?.title ?? id);
  const removal = useEntryRemoval({ titleOf, onGone, onDone: (text) => onDone(text, isErase) });

  // Builds the requests for the given ids. An erasure is one request, without the reason or the
  // chosen sources. In a removal, the chosen sources belong to the dialog's own entry only, so it
  // gets a request of its own: entry E with similar A and B and one chosen source gives E with
  // `blockSources`, then A and B with only the reason.
  const requestsFor = (ids: readonly string[]): BrainLogRemoval[] => {
    if (isErase) return [{ ids: [...ids], erase: true, confirm: "erase" }];
    const why = reason.trim() || undefined;
    const rest = ids.filter((id) => id !== entry.id);
    // `rest` is as long as `ids` only if the dialog's entry isn't among them, as in a retry where
    // just similar entries stayed. No request can then carry the sources, so a single plain one is
    // enough.
    if (sources.size === 0 || rest.length === ids.length) return [{ ids: [...ids], reason: why }];
    const own = { ids: [entry.id], reason: why, blockSources: [...sources] };
    return rest.length > 0 ? [own, { ids: rest, reason: why }] : [own];
  };
  // Closing isn't always a cancel. After a partly failed attempt the dialog's entry may be gone,
  // and then the caller must get the result text. If only similar entries are gone, this is a
  // plain close.
  const close = () => {
    if (removal.gone.some(({ id }) => id === entry.id)) onDone(removal.doneText, isErase);
    else onClose();
  };
  return (
    <RemovalDialog
      title={`${isErase ? "Erase" : "Remove"} "${entry.title}"?`}
      removal={removal}
      isErase={isErase}
      isReady={!isErase || isEraseWord(word)}
      onSend={(stayed) => {
        setSent(true);
        if (isErase) onErase();
        void removal.send(requestsFor(stayed ?? [entry.id, ...alike]), isErase);
      }}
      onClose={close}
    >
      {isErase ? (
        <p>Its text leaves the brain for good. Nobody can undo this.</p>
      ) : (
        <>
          <p>It leaves the brain now. Copies of it are blocked for {reachOf(entry, projects)}.</p>
          <Field label="Reason (optional)">
            <Input maxLength={500} value={reason} onChange={(event) => setReason(event.target.value)} />
          </Field>
          {entry.sources.map((source) => (
            <SourceChoice
              key={source.key}
              entry={entry}
              source={source}
              others={found?.sourceCounts[source.key] ?? 0}
              isChosen={sources.has(source.key)}
              onChoose={(isChosen) => setSources(withOrWithout(sources, source.key, isChosen))}
            />
          ))}
        </>
      )}
      {similar.isLoading && <p className="text-muted">Looking for entries that say nearly the same.</p>}
      {similar.error && <Failure>{errorSentence(similar.error)}</Failure>}
      {others.length > 0 && (
        <fieldset className="flex flex-col gap-1.5">
          <legend className="pb-1.5">
            These entries say nearly the same. {isErase ? "Erase" : "Remove"} them too?
          </legend>
          {others.map(({ id, title, project, addedBy, createdAt }) => (
            <label key={id} className="flex gap-2.5">
              <TickBox
                checked={alike.has(id)}
                onChange={(event) => setAlike(withOrWithout(alike, id, event.target.checked))}
                className="mt-0.5"
              />
              <span className="min-w-0 wrap-anywhere">
                {title}
                <span className="block text-label text-faint">
                  {[scopeName(projects, project), brainOriginLabels[addedBy], dayText(createdAt)].join(" · ")}
                </span>
              </span>
            </label>
          ))}
        </fieldset>
      )}
      <label className="flex items-center gap-2.5">
        <TickBox
          checked={isErase}
          onChange={(event) => {
            setErase(event.target.checked);
            // Cleared on both ticking and unticking, so a word typed earlier can't confirm an
            // erasure that is ticked again later.
            setWord("");
          }}
        />
        Erase the text permanently
      </label>
      {isErase && (
        <>
          {alike.size > 0 && (
            <p>
              {alike.size === 1
                ? "The 1 similar entry that you checked is erased too."
                : `The ${alike.size} similar entries that you checked are erased too.`}
            </p>
          )}
          <EraseFields
            count={1 + alike.size}
            bare={entry.sources.length === 0 ? 1 : 0}
            word={word}
            onWord={setWord}
          />
        </>
      )}
    </RemovalDialog>
  );
}

/**
 * Builds a new set instead of changing the old one, because React ignores a state update that
 * passes the same object. Adding a value that is already there or dropping one that isn't does no
 * harm.
 */
function withOrWithout(set: ReadonlySet<string>, value: string, isIn: boolean): ReadonlySet<string> {
  return new Set(isIn ? [...set, value] : [...set].filter((other) => other !== value));
}

type Projects = Parameters<typeof scopeName>[0];

/**
 * Names the area in which copies are blocked, which is the client rather than the single project.
 * A project "site" whose `clientBrain` is "acme" gives the name of "acme" followed by "and its
 * projects".
 */
function reachOf({ scope, project }: BrainLogEntry, projects: Projects): string {
  if (scope === "org" || project === null) return "the whole organization";
  // While the projects are loading, or if the project has no client, its own slug stands in for
  // the client.
  const client = projects?.projects.find(({ slug }) => slug === project)?.clientBrain ?? project;
  // An entry filed directly under a client has `client === project`, so only this lookup can tell
  // that projects belong to it. A project without a client fails both tests and is named alone.
  const isClient = projects?.clientBrains?.some(({ slug }) => slug === client);
  return `${scopeName(projects, client)}${isClient || client !== project ? " and its projects" : ""}`;
}

interface SourceChoiceProps {
  entry: BrainLogEntry;
  source: BrainLogEntry["sources"][number];
  /** How many other entries came from this email or document. */
  others: number;
  isChosen: boolean;
  onChoose: (isChosen: boolean) => void;
}

function SourceChoice({ entry, source, others, isChosen, onChoose }: SourceChoiceProps) {
  const [isOpen, setOpen] = useState(false);
  const kind = source.kind === "gmail" ? "email" : "document";
  // Nothing is read until the user opens the list. The search goes by address, or by title if the
  // address is empty, so it can also return entries that merely contain that text.
  const list = rpc.brainLog.entries.useQuery(
    isOpen ? { q: source.url || source.title, status: "active" } : skipToken,
    cloudRead,
  );
  // Keeps only entries that share the exact source key, and drops the entry that the dialog is
  // about.
  const shown = (list.data?.entries ?? []).filter(
    ({ id, sources }) => id !== entry.id && sources.some(({ key }) => key === source.key),
  );
  // The count and the list come from different reads, and the list may be incomplete. With 7
  // others and 5 shown, the last line says "2 more are not listed here."; at 0 or below it is left
  // out.
  const more = others - shown.length;
  return (
    <div className="flex flex-col gap-1">
      <label className="flex gap-2.5">
        <TickBox checked={isChosen} onChange={(event) => onChoose(event.target.checked)} className="mt-0.5" />
        <span className="min-w-0 wrap-anywhere">
          Also never load this {kind} again: {source.title || "Title not recorded"}
        </span>
      </label>
      {others > 0 && (
        <p className="pl-6 text-label text-muted">
          {`${counted(others, "other entry", "other entries")} came from this ${kind}. ${others === 1 ? "It stays." : "They stay."} `}
          <LinkButton aria-expanded={isOpen} onClick={() => setOpen(!isOpen)}>
            {isOpen ? "Hide them" : "See them"}
          </LinkButton>
        </p>
      )}
      {isOpen && list.data && (
        <ul className="list-disc pl-10 text-label">
          {shown.map(({ id, title }) => (
            <li key={id} className="wrap-anywhere">
              {title}
            </li>
          ))}
          {more > 0 && <li>{`${more} more ${more === 1 ? "is" : "are"} not listed here.`}</li>}
        </ul>
      )}
    </div>
  );
}
