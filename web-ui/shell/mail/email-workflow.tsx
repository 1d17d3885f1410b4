/*
 * Takes a mail from the request to a draft that can be saved to Gmail. `EmailWorkflow` decides
 * which mail to begin, and `OpenWorkflow` finds its `mailKey` and shows one of three stages: a
 * spinner, the review of the draft or the request. The typed fields live in `mailDrafts` and the
 * progress in `workOf(mailKey)`, both outside the components, so a running request can deliver its
 * result after the workflow was closed. `Frame` puts each stage in a dialog or on a page.
 */
import { type ReactNode, useLayoutEffect, useRef, useState } from "react";
import { isIntegrationEnabled } from "../../../common/integrations.js";
import { Button } from "../../kit/button.js";
import { CopyButton } from "../../kit/copy-button.js";
import { UnsavedMark } from "../../kit/forms/unsaved-mark.js";
import { useDraft } from "../../kit/forms/use-draft.js";
import { Icon } from "../../kit/icon.js";
import { Spinner } from "../../kit/loading.js";
import { Modal } from "../../kit/modal.js";
import { rpc } from "../../kit/rpc.js";
import { ScreenColumn } from "../../kit/screen-column.js";
import { ScreenHeader } from "../../kit/screen-header.js";
import { useIsShown } from "../../kit/use-is-shown.js";
import type { CoworkItem } from "../cowork/cowork-items.js";
import { useKeptState } from "../kept-state.js";
import { AskStage } from "./ask-stage.js";
import { draftMail, saveDraftToGmail } from "./mail-actions.js";
import {
  canDraft,
  changedRequest,
  initialMail,
  type MailToBegin,
  mailDrafts,
  modeOf,
  openMail,
  workOf,
} from "./mail-workflow.js";
import { ReviewStage } from "./review-stage.js";

export interface EmailWorkflowProps {
  onClose: () => void;
  /**
   * The values of its request take precedence over `initialInput` and `initialKnowledgeSlugs`, but
   * `initialThread` takes precedence over its thread.
   */
  initialItem?: CoworkItem;
  /** `isTyped` says whether the instruction is the user's own text and not just a suggestion. */
  initialInput?: MailToBegin["input"];
  /** Makes the mail an answer to this thread. */
  initialThread?: MailToBegin["thread"];
  /** The ids of the projects that are selected at first. The agent gets their knowledge. */
  initialKnowledgeSlugs?: readonly string[];
  /** Whether to show the workflow as a screen instead of a dialog. */
  asPage?: boolean;
  /**
   * Called after each successful save, even if the workflow is no longer shown. `onClose` is then
   * called only if it still is.
   */
  onSaved?: () => void;
}

/** Lets the agent draft a mail, which the user corrects and saves to their Gmail drafts. Never sends a mail. */
export function EmailWorkflow(props: EmailWorkflowProps) {
  const { initialItem, onClose, asPage = false } = props;
  // Set when the user opens a draft for an earlier mail. It replaces all the initial props,
  // including the item. Its `messageId` becomes the key of `OpenWorkflow`, which is therefore
  // mounted anew and looks up the other `mailKey`.
  const [earlier, setEarlier] = useState<MailToBegin | null>(null);
  const begin = earlier ?? {
    item: initialItem,
    thread: props.initialThread,
    knowledge: props.initialKnowledgeSlugs,
    input: props.initialInput,
  };
  // If the mail is being drafted elsewhere, for example in another window, show that until the item's status changes.
  return initialItem?.status === "working" ? (
    <Frame asPage={asPage} onClose={onClose}>
      <Drafting />
    </Frame>
  ) : (
    <OpenWorkflow
      key={earlier?.thread?.messageId ?? initialItem?.id}
      begin={begin}
      asPage={asPage}
      onOpen={setEarlier}
      onClose={onClose}
      onSaved={props.onSaved}
    />
  );
}

interface OpenWorkflowProps extends Pick<EmailWorkflowProps, "onClose" | "onSaved"> {
  begin: MailToBegin;
  asPage: boolean;
  onOpen: (mail: MailToBegin) => void;
}

/**
 * Checks the stages in a fixed order: a running request hides an older draft, and a draft shows
 * unless the user went back to the request. If drafting fails, `draftMail` sets `isAsking`, so the
 * request shows with the error even if there is an older draft.
 */
function OpenWorkflow({ begin, asPage, onOpen, onClose, onSaved }: OpenWorkflowProps) {
  // Runs once per mount, because `openMail` changes kept state and its result can change. After
  // the mail "item 7 1" was drafted again, it belongs to a new item, and opening item 7 would give
  // "item 7 2".
  const [mailKey] = useState(() => openMail(begin));
  // Also the baseline for `changedRequest` below, which compares the current fields with it.
  const initial = initialMail(begin);
  const mail = useDraft(mailDrafts, mailKey, initial);
  const { isDrafting, isSaving, error, isAsking } = useKeptState(workOf(mailKey), (now) => now);
  const config = rpc.config.get.useQuery().data;
  // False until the configuration is loaded, so the button that saves to Gmail appears only after
  // that.
  const hasGmail = config !== undefined && isIntegrationEnabled(config, "gmail");
  // Without Gmail, the user can only write a new mail, because answering one needs Gmail. Until the configuration is
  // loaded, assume that Gmail is connected.
  const mode = config && !hasGmail ? "compose" : modeOf(begin);
  const fields = mail.value;
  const isShown = useIsShown();
  // A save that failed or that the user declined returns false, and the draft stays open.
  // `isShown` is asked after the save, because the user may have left in the meantime.
  const save = async () => {
    if (!(await saveDraftToGmail(mailKey, fields))) return;
    onSaved?.();
    if (isShown()) onClose();
  };
  // Passes on the instruction from before the user typed, which `draftMail` stores in
  // `draftedFrom`. `takeNewWords` later compares new input with it.
  const write = () => void draftMail({ mailKey, mode, fields, suggested: mail.began.instruction });
  const { draft } = fields;
  // Stays true once a request has run while this was open. Only then is the draft announced as
  // ready, and not when an existing draft is opened. A ref is enough, because the change of
  // `isDrafting` already renders again.
  const wasDrafting = useRef(false);
  if (isDrafting) wasDrafting.current = true;
  // The hooks are all called above this line. React needs the same hooks in each render, and the
  // returns from here on would skip some.
  if (isDrafting) {
    return (
      <Frame asPage={asPage} onClose={onClose}>
        <Drafting />
      </Frame>
    );
  }
  if (draft && !isAsking) {
    const footer = (
      <>
        <Button
          type="button"
          variant="ghost"
          disabled={isSaving}
          onClick={() => workOf(mailKey).change({ isAsking: true, error: null })}
        >
          Change request
        </Button>
        <Button type="button" variant="ghost" disabled={isSaving || !canDraft(fields, mode)} onClick={write}>
          <Icon name="return" />
          Regenerate
        </Button>
        <CopyButton text={`Subject: ${draft.subject}\n\n${draft.body}`} />
        {hasGmail && (
          <Button type="button" variant="primary" disabled={isSaving} onClick={() => void save()}>
            {isSaving && <Spinner />}
            Save to Gmail drafts
          </Button>
        )}
      </>
    );
    return (
      <Frame
        asPage={asPage}
        onClose={onClose}
        footer={footer}
        note={wasDrafting.current ? "Your draft is ready." : undefined}
      >
        <ReviewStage
          isAwaited={wasDrafting.current}
          draft={draft}
          knowledge={fields.draftedFrom?.knowledge ?? []}
          error={error}
          onChange={(next) => mail.change({ draft: next })}
        />
      </Frame>
    );
  }
  // Holds the names of the changed request fields, for example ["tone"] if only the tone differs.
  // The draft is never among them.
  const typed = changedRequest(fields, initial);
  // Narrows the draft state to the request for `UnsavedMark`: discarding there resets the changed
  // request fields and leaves the written draft alone.
  const request = { ...mail, isChanged: typed.length > 0, discard: () => mail.discard(typed) };
  const footer = (
    <>
      {request.isChanged && (
        <span className="mr-auto flex items-center gap-2">
          <UnsavedMark draft={request} />
        </span>
      )}
      {draft && (
        <Button
          type="button"
          variant="ghost"
          onClick={() => workOf(mailKey).change({ isAsking: false, error: null })}
        >
          Back to the draft
        </Button>
      )}
      <Button type="button" variant="primary" disabled={!canDraft(fields, mode)} onClick={write}>
        <Icon name="sparkles" />
        Draft it
      </Button>
    </>
  );
  return (
    <Frame asPage={asPage} onClose={onClose} footer={footer}>
      <AskStage
        mailKey={mailKey}
        mail={mail}
        mode={mode}
        error={error}
        wasOpenedWithThread={begin.thread !== undefined}
        onOpen={onOpen}
      />
    </Frame>
  );
}

function Drafting() {
  return (
    <div className="flex min-h-48 flex-col items-center justify-center gap-3 text-muted">
      <Spinner className="size-6!" />
      Drafting…
    </div>
  );
}

interface FrameProps {
  asPage: boolean;
  onClose: () => void;
  footer?: ReactNode;
  /** Says what has changed, for users of screen readers. */
  note?: string | undefined;
  children: ReactNode;
}

const TITLE = "Draft Email";

/**
 * The status paragraph is there even without a note, because screen readers announce a change
 * within a live region more reliably than a region that appears with its text. All stages have
 * `Frame` at their root, so it stays in place between them.
 */
function Frame({ asPage, note, children: content, ...rest }: FrameProps) {
  const children = (
    <>
      <p role="status" className="sr-only">
        {note}
      </p>
      {content}
    </>
  );
  if (asPage) return <PageFrame {...rest}>{children}</PageFrame>;
  const { onClose, footer } = rest;
  return (
    <Modal open size="lg" title={TITLE} onClose={onClose} footer={footer}>
      {children}
    </Modal>
  );
}

function PageFrame({ onClose, footer, children }: Omit<FrameProps, "asPage" | "note">) {
  const page = useRef<HTMLElement>(null);
  // Layout effects of children run first. If `AskStage` has already focused its text field, the
  // focus is no longer on the body and stays there. The `tabIndex` of -1 lets the section take the
  // focus from code without becoming a tab stop.
  useLayoutEffect(() => {
    // The button that opened this page is gone, so the page takes the focus.
    if (document.activeElement === document.body) page.current?.focus();
  }, []);
  return (
    <section
      ref={page}
      tabIndex={-1}
      aria-label={TITLE}
      className="flex min-h-0 flex-1 flex-col outline-none"
    >
      <ScreenHeader
        title={TITLE}
        action={
          <Button type="button" variant="ghost" data-way-back onClick={onClose}>
            Close
          </Button>
        }
      />
      <ScreenColumn width="reading">{children}</ScreenColumn>
      {footer && (
        <footer className="shrink-0 border-t border-hairline px-4 py-3">
          <div className="flex max-w-[56rem] flex-wrap items-center justify-end gap-2">{footer}</div>
        </footer>
      )}
    </section>
  );
}
