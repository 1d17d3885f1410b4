/*
 * Links a session to a board card, or shows the card it already has. A session without a card can
 * get a new one or adopt one from the Backlog, both on the project of its folder or, if there is
 * none, on a project the user picks. Each of these calls returns the updated session, which
 * keepSession stores. The new cardLink then decides which of the two views is rendered.
 */
import { useState } from "react";
import { BACKLOG_COLUMN } from "../../../common/records/columns.js";
import type { FocusCardLink, FocusSession } from "../../../common/records/focus-session.js";
import { Button } from "../../kit/button.js";
import { Field } from "../../kit/field.js";
import { HelpTip } from "../../kit/help-tip.js";
import { Input } from "../../kit/input.js";
import { rpc } from "../../kit/rpc.js";
import { SearchableSelect } from "../../kit/searchable-select.js";
import { Select } from "../../kit/select.js";
import { showToast } from "../../kit/toast-store.js";
import { useAction } from "../../kit/use-action.js";
import { useCardLists } from "../../shell/cards/card-lists.js";
import { useMyCloudName } from "../../shell/cloud-user.js";
import { pageCache } from "../../shell/page-cache.js";
import { keepUnsentText, unsentText, useUnsentText } from "../../shell/unsent-text.js";
import { keepSession } from "../session/session-cache.js";
import { useCanLogTime, useCompleteTrackedCard } from "./complete-tracked-card.js";

interface TrackedCardFieldProps {
  session: FocusSession;
  /** The board project of the session's folder. Null if there is none. */
  boardProject: { id: string; name: string } | null;
}

/**
 * The views are separate components, so the picked project and Backlog card are forgotten once a
 * card is linked.
 */
export function TrackedCardField({ session, boardProject }: TrackedCardFieldProps) {
  const { id, cardLink } = session;
  return cardLink ? (
    <TrackedCard sessionId={id} cardLink={cardLink} />
  ) : (
    <CardToTrack sessionId={id} boardProject={boardProject} />
  );
}

function TrackedCard({ sessionId, cardLink }: { sessionId: string; cardLink: FocusCardLink }) {
  const { isCompleting, complete } = useCompleteTrackedCard(sessionId);
  // Only a definite false shortens the label. Any other result, such as one that isn't known yet,
  // keeps the longer one.
  const label = useCanLogTime() === false ? "Complete" : "Complete & log time";
  // No error is needed, because the user sees that the card is still tracked.
  const unlink = useAction(rpc.focus.unlinkCard, { onDone: keepSession, onFailed: () => {} });
  return (
    <section className="flex flex-col gap-2">
      <h3 className="flex items-center gap-1.5 text-label font-medium text-muted">
        Tracked card
        <HelpTip text="A read-only board card that traces this session's work back to its project. It can't be started or edited on the board — Focus owns it — and shows as active there while this session runs. Complete moves it to Done and offers to log tracked time." />
      </h3>
      <p className="font-mono text-label wrap-anywhere">
        {cardLink.projectSlug} / {cardLink.cardId}
      </p>
      <div className="flex flex-wrap gap-2">
        <Button type="button" disabled={isCompleting} onClick={() => void complete()}>
          {isCompleting ? "Completing…" : label}
        </Button>
        <Button type="button" variant="ghost" onClick={() => unlink.run({ sessionId })}>
          Unlink
        </Button>
      </div>
    </section>
  );
}

interface CardToTrackProps extends Pick<TrackedCardFieldProps, "boardProject"> {
  sessionId: string;
}

function CardToTrack({ sessionId, boardProject }: CardToTrackProps) {
  // Only used if the session's folder has no board project. The empty option is turned into null,
  // which hides both ways to link a card.
  const [chosen, choose] = useState<string | null>(null);
  const projects = rpc.project.list.useQuery().data ?? [];
  // The folder's project wins over a chosen one. BacklogCard has this id as its key, so another
  // project resets its picked card. Otherwise a card of the earlier project could be sent with the
  // new project's id.
  const projectId = boardProject?.id ?? chosen;
  return (
    <section className="flex flex-col gap-2">
      <Field
        label="Track against a card (optional)"
        help="Creates a new read-only board card in the chosen project so this session's work is traceable. Focus owns the card — the board can't run its own session on it — and it shows as active on the board while this session is running."
      >
        {boardProject ? (
          <p className="text-muted">Cards from {boardProject.name}, the session's project</p>
        ) : (
          <Select value={chosen ?? ""} onChange={({ target }) => choose(target.value || null)}>
            <option value="">Select a project…</option>
            {projects.map(({ id, name }) => (
              <option key={id} value={id}>
                {name}
              </option>
            ))}
          </Select>
        )}
      </Field>
      {projectId && (
        <>
          <NewCard sessionId={sessionId} projectId={projectId} />
          <p className="text-center text-label text-faint">— or adopt a Backlog card —</p>
          <BacklogCard key={projectId} sessionId={sessionId} projectId={projectId} />
        </>
      )}
    </section>
  );
}

interface OnProject {
  sessionId: string;
  /**
   * Sent as projectSlug in the calls below.
   */
  projectId: string;
}

function NewCard({ sessionId, projectId }: OnProject) {
  // The key contains the session but not the project, so a typed title stays when the user chooses
  // another project, and doesn't show up in another session.
  const textKey = `focus ${sessionId} card title`;
  const title = useUnsentText(textKey);
  const ownerName = useMyCloudName();
  const link = useAction(rpc.focus.linkCard, {
    // The second argument is the input that the call was made with, which may differ from what the
    // field contains by now.
    onDone: (session, sent) => {
      keepSession(session);
      // The field can still be edited while the card is being created, so clear it only if it
      // holds the title that was sent. After sending "Fix login", a field with "Fix login page" is
      // kept. Read the text afresh here, because `title` belongs to an earlier render. Trim it,
      // because the sent title was trimmed too.
      if (unsentText(textKey).trim() === sent.newCardTitle) keepUnsentText(textKey, "");
      showToast("Tracking card created", "success");
    },
  });
  // A title of only spaces becomes empty, which disables the button.
  const newCardTitle = title.trim();
  const create = () => link.run({ sessionId, projectSlug: projectId, newCardTitle, ownerName });
  return (
    <div className="flex items-center gap-2">
      <Input
        value={title}
        placeholder="New card title"
        aria-label="New card title"
        onChange={(event) => keepUnsentText(textKey, event.target.value)}
      />
      <Button type="button" disabled={link.isBusy || !newCardTitle} onClick={create}>
        {link.isBusy ? "Creating…" : "Create tracking card"}
      </Button>
    </div>
  );
}

function BacklogCard({ sessionId, projectId }: OnProject) {
  // The id of the picked card. The button stays disabled while it is null, and its click handler
  // checks again, which also narrows the type to a string.
  const [picked, pick] = useState<string | null>(null);
  const ownerName = useMyCloudName();
  // All sessions are needed, not just this one, to leave out the cards that others track.
  const sessions = rpc.focus.list.useQuery().data;
  const { cards, failure } = useCardLists(projectId);
  const adopt = useAction(rpc.focus.adoptCard, {
    onDone: (session) => {
      keepSession(session);
      // The tracked cards are computed from this list, so it must be read again to include the
      // adopted one. Nothing waits for that, and the toast appears at once.
      void pageCache.focus.list.invalidate();
      showToast("Card adopted", "success");
    },
  });
  // A session without a card adds undefined, which matches no card id.
  const tracked = new Set(sessions?.map(({ cardLink }) => cardLink?.cardId));
  // Offer nothing until both lists are there. With the cards alone, a card that another session
  // tracks could be picked. Until then the select shows that it is loading, unless reading the
  // cards failed, in which case the failure takes the place of the empty text.
  const offered = (sessions && cards) ?? [];
  return (
    <div className="flex items-center gap-2">
      <SearchableSelect
        value={picked}
        options={offered
          .filter(({ id, columnId }) => columnId === BACKLOG_COLUMN && !tracked.has(id))
          .map(({ id, title }) => ({ value: id, label: title || "Untitled card" }))}
        placeholder="Pick a Backlog card…"
        aria-label="Backlog card"
        emptyLabel={failure ?? "No Backlog cards to adopt"}
        loading={!failure && !(sessions && cards)}
        onChange={pick}
      />
      <Button
        type="button"
        disabled={adopt.isBusy || !picked}
        onClick={() => picked && adopt.run({ sessionId, projectSlug: projectId, cardId: picked, ownerName })}
      >
        {adopt.isBusy ? "Adopting…" : "Adopt card"}
      </Button>
    </div>
  );
}
