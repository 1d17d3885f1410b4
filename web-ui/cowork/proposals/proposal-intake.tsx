/*
 * Shows the dialog in which a proposal is typed, polished by an agent and opened as a portal. The
 * draft holds the form and its saving state, while the cowork item supplies what the server has
 * made of it, such as the portal. Both polishing and opening the portal first wait for draft.store
 * and stop if it resolves to false, since they work from the stored proposal. Closing the dialog
 * doesn't end the draft, which stores the last edits by itself.
 */
import { useEffect, useState } from "react";
import { unpolishedWording } from "../../../common/cowork/plans/proposal.js";
import { isPageBehind } from "../../../common/cowork/plans/published-proposal.js";
import { isObject } from "../../../common/json.js";
import { Button } from "../../kit/button.js";
import { errorSentence } from "../../kit/error-sentence.js";
import { Failure } from "../../kit/failure.js";
import { UnsavedMark } from "../../kit/forms/unsaved-mark.js";
import { Spinner } from "../../kit/loading.js";
import { Modal } from "../../kit/modal.js";
import { longCall, server } from "../../kit/rpc.js";
import { showToast } from "../../kit/toast-store.js";
import { type CoworkItem, refreshCowork, useCoworkItem } from "../../shell/cowork/cowork-items.js";
import { useKeptState } from "../../shell/kept-state.js";
import { runOnceAtATime, useIsUnderWay } from "../../shell/under-way.js";
import { ChipPreviewLayout } from "../chips/chip-preview-layout.js";
import { PresentationBuilder } from "../presentation/presentation-builder.js";
import { type IntakeDraft, intakeDraft } from "./intake-draft.js";
import { fieldLabel, proposalOf } from "./intake-form.js";
import { IntakeSections } from "./intake-sections.js";

/**
 * A failed save sets the state back to "idle", so the footer then shows no text and the draft
 * reports the failure in a toast.
 */
const SAVING = { idle: "", saving: "Saving...", saved: "All changes saved" };

const UNPOLISHED = {
  former: "The portal still has the earlier text.",
  added: "The portal shows the texts that you added exactly as you typed them.",
};

const CHOOSE_FIRST = "First choose which of the other person's changes to keep.";

/**
 * The button looks up running work by the same name that polish registers, so both must build it
 * here.
 */
const polishName = (itemId: string | null) => `proposal ${itemId}`;

function polish(draft: IntakeDraft): Promise<unknown> {
  return runOnceAtATime(polishName(draft.get().itemId), async () => {
    // First stores what was typed last, so that the agent gets it too.
    if (!(await draft.store())) return;
    // Read only after storing, because the first save is what gives a new proposal its id. It is
    // still null if nothing was typed, since store also resolves to true when there is nothing to
    // save.
    const { itemId } = draft.get();
    if (itemId === null) return;
    try {
      await server.coworker.professionalizeProposal.mutate({ itemId }, longCall);
      showToast("Proposal professionalized. Open the portal to preview.", "success");
    } catch (error) {
      showToast(errorSentence(error), "error");
    }
    // Runs after a failure too. The refreshed item decides whether the portal button and the
    // wording hints appear.
    await refreshCowork();
  });
}

interface ProposalIntakeProps {
  /** A proposal that was started earlier. */
  item?: CoworkItem;
  onClose: () => void;
}

/**
 * Asks for the facts of a proposal, has an agent polish the wording, and then opens the builder for the client's page.
 */
export function ProposalIntake({ item: opened, onClose }: ProposalIntakeProps) {
  // The initializer keeps one draft for as long as the dialog is mounted. Calling intakeDraft on
  // each render would replace a draft without unsaved changes by a new one.
  const [draft] = useState(() => intakeDraft(opened));
  // Reads each value separately, so that typing doesn't render the whole dialog again.
  const itemId = useKeptState(draft, (state) => state.itemId);
  const saving = useKeptState(draft, (state) => state.saving);
  const problem = useKeptState(draft, (state) => state.problem);
  const theirs = useKeptState(draft, (state) => state.theirs);
  const waiting = Object.keys(theirs);
  const isWaiting = waiting.length > 0;
  // Selects a boolean rather than the form, so its value changes when the draft has been read, not
  // with each letter.
  const isRead = useKeptState(draft, ({ form }) => form !== null);
  const item = useCoworkItem(itemId);
  // The output has no fixed shape here, so anything but an object counts as empty and no portal is
  // offered.
  const output = isObject(item?.output) ? item.output : {};
  const hasPortal = isObject(output.proposal);
  // Compares what is typed now, even before it is saved, with the wording that was last polished.
  // Without a portal there is nothing to compare, so the result is null.
  const unpolished = useKeptState(draft, ({ form }) =>
    hasPortal && form ? unpolishedWording(proposalOf(form), output.polishedFrom) : null,
  );
  // Also uses the typed form, so the hint doesn't have to wait for autosave.
  const isBehind = useKeptState(
    draft,
    ({ form }) => item !== undefined && form !== null && isPageBehind(item, proposalOf(form)),
  );
  const isPolishing = useIsUnderWay(polishName(itemId));
  const [isPresenting, setPresenting] = useState(false);
  // open returns the function for closing, which the effect hands to React as its cleanup.
  // Unmounting the dialog therefore stores the last edits.
  useEffect(() => draft.open(), [draft]);
  useEffect(() => {
    // Picks up changes made in another window when the user returns. readAgain does nothing while
    // there are unsaved edits or no item yet.
    const onFocus = () => void draft.readAgain();
    window.addEventListener("focus", onFocus);
    return () => window.removeEventListener("focus", onFocus);
  }, [draft]);
  const present = async () => {
    // Store the last edits first, because the portal is built from the stored proposal.
    if (!(await draft.store())) return;
    // Set only once storing has succeeded, so the builder doesn't open on an older proposal.
    setPresenting(true);
    // Load the item again, because the portal needs the latest client name to warn the user before it replaces another
    // client's page.
    void refreshCowork();
  };
  const footer = (
    <div className="flex w-full flex-wrap items-center justify-end gap-2">
      <span className="me-auto text-label text-muted">{SAVING[saving]}</span>
      <UnsavedMark
        draft={{
          isChanged: isWaiting,
          startsSomething: false,
          clashes: theirs,
          // Without paths, giveUp takes the other person's version of all waiting fields, so
          // undefined has to be passed on as it is.
          discard: (paths) => draft.giveUp(paths?.map(String)),
          insist: (path) => draft.insist(String(path)),
        }}
        labels={Object.fromEntries(waiting.map((path) => [path, fieldLabel(path)]))}
      />
      {isBehind && <span className="text-label text-warn">The published page lacks your last changes.</span>}
      {unpolished && !isPolishing && <span className="text-label text-warn">{UNPOLISHED[unpolished]}</span>}
      {hasPortal && (
        <Button
          type="button"
          variant={unpolished ? "secondary" : "primary"}
          className="order-last"
          obstacle={isWaiting ? CHOOSE_FIRST : null}
          onClick={() => void present()}
        >
          Open portal
        </Button>
      )}
      <Button
        type="button"
        variant={hasPortal && !unpolished ? "secondary" : "primary"}
        disabled={itemId === null || isPolishing}
        obstacle={isWaiting ? CHOOSE_FIRST : null}
        onClick={() => void polish(draft)}
      >
        {isPolishing ? "Professionalizing..." : "Professionalize with AI"}
      </Button>
    </div>
  );
  // The builder is a sibling of the intake dialog, which stays mounted with its draft. Closing the
  // builder leads back to the form.
  return (
    <>
      <Modal open title="Proposal intake" size="xl" onClose={onClose} footer={footer}>
        <ChipPreviewLayout chipId="proposal-wizard" isWide>
          <div className="flex flex-col gap-6">
            <p className="max-w-[80ch] text-muted">
              Fill in the facts. The AI polishes the wording without inventing anything; blanks show as [to
              confirm] in the proposal until filled. Your work autosaves.
            </p>
            {isRead ? <IntakeSections draft={draft} /> : problem ? <Failure>{problem}</Failure> : <Spinner />}
          </div>
        </ChipPreviewLayout>
      </Modal>
      {isPresenting && itemId !== null && (
        <PresentationBuilder
          itemId={itemId}
          planTitle={item?.title ?? ""}
          onClose={() => setPresenting(false)}
        />
      )}
    </>
  );
}
