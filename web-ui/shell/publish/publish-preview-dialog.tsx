/*
 * Collects what a publication needs and passes it to onConfirm as one request. The typed texts
 * live in a draft, while the password and the public flag live in the typedAccess map, both under
 * the card's id, so closing the dialog doesn't lose them. From these, the card's published version
 * and the loaded cloud data, each render derives what is missing, which version is the target and
 * what the button says. The button and Enter in the title field both run confirm, which checks
 * again before it sends.
 */
import { type ReactNode, useEffect, useRef, useState } from "react";
import { Button } from "../../kit/button.js";
import { Checkbox } from "../../kit/checkbox.js";
import { Field } from "../../kit/field.js";
import { UnsavedMark } from "../../kit/forms/unsaved-mark.js";
import { useDraft } from "../../kit/forms/use-draft.js";
import { Input } from "../../kit/input.js";
import { Modal } from "../../kit/modal.js";
import { ToneStripe } from "../../kit/surface-card.js";
import { TextWithSettingsPaths } from "../../kit/text-with-settings-paths.js";
import { useCloudWhoamiLoading, useMyCloudName } from "../cloud-user.js";
import { ChoiceTiles } from "./choice-tiles.js";
import { ClientSlugPicker } from "./client-slug-picker.js";
import { type PublishDraft, publishDrafts, type TypedAccess, typedAccess } from "./publish-drafts.js";
import { type MissingPart, missingParts, type PublishRequest, publishTargetUrl } from "./publish-request.js";
import { useClientName } from "./use-client-options.js";
import { useNextVersion } from "./use-next-version.js";
import { useOtherClientQuestion } from "./use-other-client-question.js";

const SELECT_TITLE_MS = 50;
/**
 * Compared by identity and not by its fields: access that came from the map counts as kept even if
 * it is blank.
 */
const UNTYPED_ACCESS: TypedAccess = { reviewPassword: "", isPublic: false };

export interface PublishPreviewDialogProps {
  /**
   * The key for both the draft and the typed access, so each card keeps its own entries.
   */
  cardId: string;
  defaultTitle: string;
  /** The number of the version that the card has published. Undefined if there is none. */
  currentVersion: number | undefined;
  publishedClientSlug: string | undefined;
  isPending: boolean;
  /**
   * Without client fields, confirm skips the question about another client, and a published
   * version can be replaced whatever the client is.
   */
  showClientFields: boolean;
  /** Whether the design can also be published from the project's folder, and not only from its card's worktree. */
  hasMainSource: boolean;
  /** Why the shared repository refused the last attempt. Empty if it didn't. */
  repoBlockedReason: string;
  /**
   * Has an effect only together with a reason: it then turns the button into "Publish anyway" and
   * sets publishWithoutRepo in the request.
   */
  canOverride: boolean;
  isSiteLive: boolean;
  /**
   * Called only if nothing is missing, no publishing is pending and the question about the client,
   * where it applies, was answered with yes.
   */
  onConfirm: (request: PublishRequest) => void;
  onCancel: () => void;
}

/** Asks for everything that is needed to publish a design. */
export function PublishPreviewDialog(props: PublishPreviewDialogProps) {
  const { defaultTitle, currentVersion, isPending, showClientFields, repoBlockedReason, canOverride } = props;
  const draft = useDraft<PublishDraft>(publishDrafts, props.cardId, {
    title: defaultTitle,
    source: "worktree",
    clientSlug: props.publishedClientSlug ?? "",
    author: "",
  });
  const { title, clientSlug, author } = draft.value;
  // A draft may still say "repo" although the card has no main source now. The tiles for the
  // source are hidden then, so the user couldn't correct it.
  const source = props.hasMainSource ? draft.value.source : "worktree";
  const [access, setAccess] = useState(typedAccess.get(props.cardId) ?? UNTYPED_ACCESS);
  // Whether the access dates from an earlier opening or attempt, and not from typing since then.
  // It starts as true if the map had an entry, confirm sets it, and any change of the access
  // clears it.
  const [isAccessKept, setAccessKept] = useState(access !== UNTYPED_ACCESS);
  const { reviewPassword, isPublic } = access;
  // Writes to the map as well as to the state, because the state is gone once the dialog unmounts.
  // Passing UNTYPED_ACCESS overwrites both fields and so works as a reset.
  const changeAccess = (change: Partial<TypedAccess>) => {
    const changed = { ...access, ...change };
    typedAccess.set(props.cardId, changed);
    setAccess(changed);
    setAccessKept(false);
  };
  // After an attempt for "acme", choosing "beta" clears the password and the public flag. If the
  // user has typed a password since that attempt, it stays, because changeAccess has cleared
  // isAccessKept. Choosing "New client..." passes an empty slug and counts as a change too.
  const chooseClient = (slug: string) => {
    // Remove an earlier password, because it was meant for the client that was selected then, and the user can't read
    // it in its field.
    if (isAccessKept && slug !== clientSlug) changeAccess(UNTYPED_ACCESS);
    draft.change({ clientSlug: slug });
  };
  // Discarding the draft alone would leave the password behind, since that is kept apart from it.
  // The unsaved mark in the footer gets this function in place of the draft's own discard.
  const reset = () => {
    draft.discard();
    changeAccess(UNTYPED_ACCESS);
  };
  // Not stored with the draft, because another version may be the current one when the user returns.
  const [mode, setMode] = useState<PublishRequest["mode"]>("new");

  const cloudName = useMyCloudName();
  // A missing cloud name counts as a missing author only after loading has ended. Otherwise the
  // dialog would report a gap that the loaded name is about to fill.
  const isNameLoading = useCloudWhoamiLoading();
  const { designsPublicUrl, nextVersion } = useNextVersion(currentVersion, showClientFields, clientSlug);
  const clientName = useClientName(clientSlug.trim());
  const missing = missingParts(draft.value, showClientFields, !isNameLoading && !cloudName);
  // A refusal that can't be overridden keeps the normal label on the button, so the user can
  // simply try again after solving the problem.
  const isOverride = repoBlockedReason !== "" && canOverride;
  const hasVersion = currentVersion !== undefined;
  // Only a version of the same client can be replaced, because another client's version with this number is another
  // design.
  const mayReplace = hasVersion && (!showClientFields || clientSlug.trim() === props.publishedClientSlug);
  const isReplacing = mayReplace && mode === "replace";
  // With version 3 published and 5 as the next number, replacing gives target 3 and "Replace v3",
  // and otherwise the target is 5 and the button says "Publish v5". The note below the client
  // shows the address for the same target.
  const targetVersion = isReplacing ? currentVersion : nextVersion;
  const action = isReplacing ? `Replace v${currentVersion}` : `Publish v${nextVersion}`;
  const mayPublish = !isPending && missing.length === 0;

  const isOtherClient = useOtherClientQuestion(props.publishedClientSlug);
  const confirm = async () => {
    // The disabled button doesn't stop Enter in the title field, so mayPublish is checked here as
    // well. It comes before the question, so nobody is asked about a form that can't be sent. The
    // values sent below are those from the moment of the call, even if the answer takes a while.
    if (!mayPublish || (showClientFields && !(await isOtherClient(clientSlug.trim())))) return;
    // From here on the password belongs to the client of this attempt. If the dialog stays open
    // after a failure and the user selects another client, chooseClient removes it.
    setAccessKept(true);
    // For a public design the password is an empty string, whereas a field left blank gives
    // undefined, which stands for no change. A title of only spaces falls back to the default
    // title. The cloud name takes precedence over a typed author, which may remain in the draft
    // from a time when no name was known.
    props.onConfirm({
      mode,
      source,
      reviewPassword: isPublic ? "" : reviewPassword || undefined,
      title: title.trim() || defaultTitle,
      clientSlug: clientSlug.trim(),
      clientName: clientName || undefined,
      publishWithoutRepo: isOverride,
      author: cloudName || author.trim(),
    });
  };
  return (
    <Modal
      open
      closesBeside
      isBusy={isPending}
      title={hasVersion ? action : "Publish Preview"}
      onClose={props.onCancel}
      footer={
        <>
          {!isPending && <UnsavedMark draft={{ ...draft, discard: reset }} />}
          <Button type="button" variant="ghost" size="sm" disabled={isPending} onClick={props.onCancel}>
            Cancel
          </Button>
          <Button
            type="button"
            variant="primary"
            size="sm"
            disabled={!mayPublish}
            onClick={() => void confirm()}
          >
            {isPending ? "Publishing…" : isOverride ? "Publish anyway" : action}
          </Button>
        </>
      }
    >
      <div className="flex flex-col gap-5">
        {mayReplace && (
          <ChoiceTiles
            legend="Deploy mode"
            value={mode}
            onChange={setMode}
            choices={[
              {
                value: "new",
                label: "New version",
                note: publishTargetUrl(designsPublicUrl, clientSlug.trim(), nextVersion),
              },
              { value: "replace", label: `Replace v${currentVersion}`, note: "same URL, fresh build" },
            ]}
          >
            {isReplacing
              ? `Redeploys v${currentVersion} in place. The URL the client already has stays the same.`
              : `Bumps to v${nextVersion}. Previous version stays live at its own URL.`}
          </ChoiceTiles>
        )}
        {props.hasMainSource && (
          <ChoiceTiles
            legend="Publish source"
            value={source}
            onChange={(choice) => draft.change({ source: choice })}
            choices={[
              { value: "worktree", label: "Worktree", note: "Claude's session branch" },
              { value: "repo", label: "Main repo", note: "Your direct edits" },
            ]}
          >
            {source === "worktree"
              ? "Uploads from the card's session workspace — whatever Claude has been editing on its branch."
              : "Uploads from the project's main repo path — your local edits outside the Claude session."}
          </ChoiceTiles>
        )}
        <TitleField
          value={title}
          onChange={(text) => draft.change({ title: text })}
          onEnter={() => void confirm()}
        />
        {showClientFields && (
          <>
            <fieldset className="min-w-0">
              <legend className="mb-1.5 text-label font-medium text-muted">
                Client <Required />
              </legend>
              <ClientSlugPicker value={clientSlug} onChange={chooseClient} />
              <ClientNote missing={missing}>
                {`Publishes to ${publishTargetUrl(designsPublicUrl, clientSlug.trim(), targetVersion)}`}
              </ClientNote>
            </fieldset>
            <div className="flex flex-col gap-1.5">
              <Field
                label="Review password"
                hint="One password for all previews of this client. Blank leaves it as it is."
              >
                <Input
                  type="password"
                  autoComplete="new-password"
                  value={isPublic ? "" : reviewPassword}
                  disabled={isPublic}
                  onChange={(event) => changeAccess({ reviewPassword: event.target.value })}
                />
              </Field>
              <Checkbox checked={isPublic} onChange={(checked) => changeAccess({ isPublic: checked })}>
                No password: everybody with the link can look, nobody can comment
              </Checkbox>
            </div>
          </>
        )}
        {cloudName ? (
          <p className="text-label text-muted">
            Publishing as <strong className="font-medium text-ink">{cloudName}</strong>. This is the name the
            showcase files it under.
          </p>
        ) : (
          <Field
            label={
              <>
                Your name <Required />
              </>
            }
            hint="Nothing here could tell us who you are, so the showcase would file this design under no author and it would show up under nobody's name."
          >
            <Input
              value={author}
              placeholder="Your first and last name"
              onChange={(event) => draft.change({ author: event.target.value })}
            />
          </Field>
        )}
        {repoBlockedReason && (
          <RepoBlocked reason={repoBlockedReason} canOverride={canOverride} isSiteLive={props.isSiteLive} />
        )}
      </div>
    </Modal>
  );
}

interface TitleFieldProps {
  value: string;
  onChange: (text: string) => void;
  onEnter: () => void;
}

/**
 * Enter calls onEnter without any check of its own, so the caller has to decide whether publishing
 * is possible.
 */
function TitleField({ value, onChange, onEnter }: TitleFieldProps) {
  const input = useRef<HTMLInputElement>(null);
  // Runs only after mounting. If it ran again on later renders, it would select the text while the
  // user is typing, and the next key would replace it all. The cleanup stops the timer if the
  // dialog closes within the delay.
  useEffect(() => {
    const timer = setTimeout(() => {
      input.current?.focus();
      input.current?.select();
    }, SELECT_TITLE_MS);
    return () => clearTimeout(timer);
  }, []);
  return (
    <Field
      label="Showcase title"
      hint="The name shown in the cross-project showcase. Leave it alone to use the card's title; change it for client-facing names."
    >
      <Input
        ref={input}
        value={value}
        placeholder="e.g. Homepage Concept"
        onChange={(event) => onChange(event.target.value)}
        onKeyDown={(event) => {
          // An Enter that confirms text in an input method must not publish the design.
          if (event.key !== "Enter" || event.nativeEvent.isComposing) return;
          event.preventDefault();
          onEnter();
        }}
      />
    </Field>
  );
}

/**
 * Shows one message at most. An invalid client takes precedence over a missing one, and the
 * address in children appears only if neither applies. Other missing parts, such as the author,
 * don't change this note.
 */
function ClientNote({ missing, children }: { missing: readonly MissingPart[]; children: string }) {
  const className = "mt-1.5 text-label wrap-anywhere";
  if (missing.includes("valid-client")) {
    return (
      <p className={`${className} text-blocked`}>Only lowercase letters, numbers, and hyphens are allowed.</p>
    );
  }
  if (missing.includes("client")) {
    return (
      <p className={`${className} text-warn`}>
        Pick an existing client or add a new one — required so this review lands under the right client.
      </p>
    );
  }
  return <p className={`${className} text-faint`}>{children}</p>;
}

/**
 * The two flags select one of three explanations. Whether the site is live matters only if the
 * refusal can be overridden.
 */
interface RepoBlockedProps {
  reason: string;
  canOverride: boolean;
  isSiteLive: boolean;
}

function RepoBlocked({ reason, canOverride, isSiteLive }: RepoBlockedProps): ReactNode {
  const box = useRef<HTMLDivElement>(null);
  // Scrolls the reason into view, because the dialog is longer than many windows, and the user may be looking at
  // another part of it.
  useEffect(() => {
    // With "nearest", nothing moves if the box is visible already. The box is mounted when a
    // reason appears, so this runs once for each appearance, but not when the text of a visible
    // reason changes.
    box.current?.scrollIntoView({ block: "nearest" });
  }, []);
  return (
    <div
      ref={box}
      role="alert"
      className="relative flex scroll-mb-4 flex-col gap-1 rounded-control bg-warn/10 py-2.5 pr-3 pl-4 wrap-anywhere"
    >
      <ToneStripe tone="warn" />
      <strong className="font-medium">Not published: this design is not in the shared repo.</strong>
      <p>
        <TextWithSettingsPaths>{reason}</TextWithSettingsPaths>
      </p>
      <p className="text-muted">
        {canOverride && isSiteLive
          ? "Publishing anyway sends it to the client without it being in git. It can't go live until you publish again with access to the repo."
          : canOverride
            ? "Publishing anyway sends it to the client without it being in git. It stays queued and syncs itself once the repo is reachable."
            : "This has to be fixed before it can publish. There is no queued retry that can recover it after the fact, so publish again once it is resolved."}
      </p>
    </div>
  );
}

/**
 * Hidden from screen readers, which would otherwise read the asterisk as part of the label. It
 * only marks the field, and missingParts decides what blocks publishing.
 */
function Required() {
  return (
    <span aria-hidden="true" title="Required" className="text-blocked">
      *
    </span>
  );
}
