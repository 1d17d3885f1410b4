/*
 * Lists the chips that organizations offered for sharing, lets the user approve or decline each,
 * and shows `WindDown` below. Both decisions end in the same `decideShare` call, but take
 * different paths: an approval runs through the tab's `decide`, while a refusal runs inside a
 * dialog that asks for the reason, and then refreshes the registry itself. Either way, the focus
 * is handled once the work is over.
 */
import { useState } from "react";
import { Badge, MonoText } from "../../kit/badge.js";
import { Button } from "../../kit/button.js";
import { promptDialog } from "../../kit/dialog-queue.js";
import { cloudRead, longCall, type RpcOutputs, rpc, server } from "../../kit/rpc.js";
import { ReadState } from "../../shell/read-state.js";
import { rowFocusKeeper } from "../../shell/row-focus.js";
import { findUnsentText, forgetSentText, keepUnsentText } from "../../shell/unsent-text.js";
import { changeRegistry, refreshRegistry } from "./change-registry.js";
import { WindDown } from "./wind-down.js";

type Offer = RpcOutputs["capabilities"]["shareRequests"]["requests"][number];

/** The tab for users who maintain the chips of every organization. */
export function PlatformTab() {
  const query = rpc.capabilities.shareRequests.useQuery(undefined, cloudRead);
  // One flag serves the whole list, so while one offer is being approved, the buttons of the other
  // cards are disabled too.
  const [isDeciding, setDeciding] = useState(false);
  const decide = async (button: HTMLElement, change: () => Promise<unknown>) => {
    // Taken before the change starts, while the button is still in its row, because the decided
    // offer may leave the list.
    const keepFocus = rowFocusKeeper(button);
    setDeciding(true);
    // This has to resolve even if `change` fails, because a rejection would skip the next lines
    // and leave the buttons disabled.
    await changeRegistry(change);
    setDeciding(false);
    // A disabled button can't take the focus, so this waits a frame for React to render the
    // buttons enabled again.
    requestAnimationFrame(keepFocus);
  };
  return (
    <>
      <section aria-labelledby="chip-offers" className="flex flex-col gap-3">
        <h2 id="chip-offers" className="text-title">
          Offered to the shared library
        </h2>
        <ReadState query={query}>
          {({ requests }) =>
            requests.length === 0 ? (
              <p className="text-muted">
                Nothing offered. An organization asks for its own chip to be shared; this is where that
                request lands.
              </p>
            ) : (
              <ul className="flex flex-col gap-2 outline-none">
                {requests.map((offer) => (
                  <OfferCard
                    key={offer.capabilityId}
                    offer={offer}
                    isDisabled={isDeciding}
                    onDecide={decide}
                  />
                ))}
              </ul>
            )
          }
        </ReadState>
      </section>
      <WindDown />
    </>
  );
}

interface OfferCardProps {
  offer: Offer;
  isDisabled: boolean;
  /**
   * `change` is a function and not a promise, so that the request starts only after the buttons
   * are disabled.
   */
  onDecide: (button: HTMLElement, change: () => Promise<unknown>) => Promise<void>;
}

function OfferCard({ offer, isDisabled, onDecide }: OfferCardProps) {
  const { capabilityId: id, label, orgId, orgName, family, note, sourceRepo } = offer;
  // The chip's id is part of the key, so that each offer keeps its own unsent reason.
  const noteKey = `chip-offer:${id}`;
  const decline = async (button: HTMLElement) => {
    const keepFocus = rowFocusKeeper(button);
    await promptDialog(`Decline "${label}". Why?`, {
      title: "Decline chip",
      confirmLabel: "Decline",
      initialValue: findUnsentText(noteKey),
      async tryAnswer(reason) {
        // Store the reason. If the server refuses it, the dialog shows it again the next time, even after "Cancel".
        keepUnsentText(noteKey, reason);
        await server.capabilities.decideShare.mutate({ id, approve: false, note: reason }, longCall);
        // Reached only if the call above succeeded. A rejection leaves the reason stored for
        // `findUnsentText`.
        forgetSentText(noteKey, reason);
      },
    });
    // The dialog's result isn't looked at, so this refresh doesn't depend on whether a reason was
    // sent.
    await refreshRegistry();
    requestAnimationFrame(keepFocus);
  };
  const share = (button: HTMLElement) =>
    onDecide(button, () => server.capabilities.decideShare.mutate({ id, approve: true }, longCall));
  return (
    <li className="flex flex-col gap-2 rounded-card border border-hairline bg-surface-1 px-4 py-3">
      <p className="flex flex-wrap items-center gap-x-2 gap-y-1">
        <span className="min-w-0 font-medium wrap-anywhere">{label}</span>
        <MonoText className="wrap-anywhere">{id}</MonoText>
        {(orgName || orgId) && <Badge>{orgName || orgId}</Badge>}
        {family && <Badge>{family}</Badge>}
      </p>
      {note && <p className="whitespace-pre-line wrap-anywhere">{note}</p>}
      {sourceRepo && (
        <p className="text-blocked wrap-anywhere">
          Captured from {sourceRepo}. Check the licence before sharing it onward.
        </p>
      )}
      <div className="flex flex-wrap justify-end gap-2">
        <Button
          type="button"
          variant="ghost"
          size="sm"
          disabled={isDisabled}
          onClick={({ currentTarget }) => void decline(currentTarget)}
        >
          Decline
        </Button>
        <Button
          type="button"
          size="sm"
          title="Publishes this chip to every organization."
          disabled={isDisabled}
          onClick={({ currentTarget }) => void share(currentTarget)}
        >
          Share with everyone
        </Button>
      </div>
    </li>
  );
}
