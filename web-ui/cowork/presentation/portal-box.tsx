/*
 * Lets the user set two addresses, build a client's portal page, preview it and publish it. The
 * addresses are saved on the item, while the built page lives in `usePortal` and is lost when the
 * box unmounts. Publishing doesn't send the previewed text as it is: `publish` first stores the
 * typed texts and builds the page again with the last choices, so it needs one earlier build. The
 * publish buttons therefore appear only once there is a page.
 */
import { useRef } from "react";
import type { PlanOutput } from "../../../common/cowork/plans/marketing-plan.js";
import type { PresentationChoices } from "../../../common/cowork/plans/presentation.js";
import { Button } from "../../kit/button.js";
import { SavedField } from "../../kit/forms/saved-field.js";
import { Spinner } from "../../kit/loading.js";
import { showToast } from "../../kit/toast-store.js";
import { FeatureGateReason, useFeatureGate } from "../../shell/feature-gate.js";
import { PublishedAt } from "../plans/plan-document.js";
import { BuilderBox } from "./builder-box.js";
import { builderTexts, saveButton, saveLanding } from "./builder-texts.js";
import { DeadButtonNote } from "./dead-button-note.js";
import { PagePreview } from "./page-preview.js";
import { ToConfirmNote } from "./to-confirm-note.js";
import { usePortal } from "./use-portal.js";

interface PortalBoxProps {
  itemId: string;
  plan: PlanOutput;
  choices: PresentationChoices;
  /**
   * Whether the item can have a presentation. The user can then choose where the button at its end leads. False for a
   * proposal without a plan.
   */
  hasDeck: boolean;
  /** The client whose page is at the published address, if that isn't the current client. */
  formerClient: string | undefined;
}

/** Builds the client's own page and publishes it. */
export function PortalBox({ itemId, plan, choices, hasDeck, formerClient }: PortalBoxProps) {
  // `html` is null until a first build succeeds, and a later build that fails leaves the previous
  // page in place.
  const { html, isBuilding, build, isPublishing, publish } = usePortal(itemId, plan);
  // Undefined means that the published page belongs to the current client, but an empty string is
  // a former client who has no name. So "" becomes "a client without a name", "Bell" stays "Bell",
  // and undefined becomes null. That is why the truthiness checks on `whose` below are enough,
  // whereas `formerClient` itself would need a comparison with undefined.
  const whose = formerClient === undefined ? null : formerClient || "a client without a name";
  // Holds back publishing only. Building and previewing work without the review links.
  const gate = useFeatureGate("reviewLinks");
  const buttons = useRef<HTMLDivElement>(null);
  // `build` resolves to null if it failed, after it has told the user, so there is nothing to
  // scroll to then. The animation frame gives React time to render the new preview first.
  const buildAndShow = async () => {
    // Scrolls to the buttons, because the preview appears below them.
    if (await build(choices)) requestAnimationFrame(() => buttons.current?.scrollIntoView());
  };
  // With a former client there are two ways to publish: at a new address, which is asked for with
  // `hasNewAddress`, or over the old page, which is marked as grave.
  return (
    <BuilderBox title="Client portal">
      <SavedField
        label="Landing page address"
        type="url"
        placeholder="https://pages.example/acme/spring-offer"
        hint="Paste the published DNA landing page URL, then click away to save it. It gets embedded in the portal's Landing Page tab."
        stored={plan.landingUrl ?? ""}
        text={builderTexts(itemId).landing}
        onSave={async (landingUrl) => {
          // Awaited before the toast, so that a save that fails is not reported as saved. An empty
          // address counts as a removal.
          await saveLanding(itemId, landingUrl);
          showToast(landingUrl ? "Landing URL saved" : "Landing URL removed", "success");
        }}
      />
      {hasDeck && (
        <SavedField
          label="Where the last button leads"
          type="url"
          placeholder="https://calendar.example/strategy-call"
          hint="Each plan closes with a button such as “Book a strategy call”. Left empty, it leads to your organization's website."
          stored={plan.buttonUrl ?? ""}
          text={builderTexts(itemId).button}
          onSave={async (buttonUrl) => {
            await saveButton(itemId, buttonUrl);
            showToast("Button address saved", "success");
          }}
        />
      )}
      <div ref={buttons} className="flex flex-wrap items-center gap-3">
        <Button type="button" disabled={isBuilding} onClick={() => void buildAndShow()}>
          {isBuilding ? "Building portal..." : "Build portal"}
        </Button>
        {isBuilding && <Spinner />}
        {html !== null && (
          <>
            {whose && (
              <Button
                type="button"
                disabled={isPublishing || !gate.on}
                onClick={() => void publish({ formerClient, hasNewAddress: true })}
              >
                Publish at a new address
              </Button>
            )}
            <Button
              type="button"
              isGrave={whose !== null}
              className="wrap-anywhere"
              disabled={isPublishing || !gate.on}
              onClick={() => void publish({ formerClient })}
            >
              {isPublishing ? "Publishing..." : whose ? `Replace the page for ${whose}` : "Publish portal"}
            </Button>
            <FeatureGateReason subject="Client review links" reason={gate.reason} />
            <DeadButtonNote html={html} />
            <ToConfirmNote html={html} />
          </>
        )}
      </div>
      {whose && (plan.landingUrl || plan.radioScript || plan.creativeAssets.length > 0) && (
        <p className="text-label text-warn">{`What the tabs beside the proposal show was made for ${whose}.`}</p>
      )}
      {plan.portalUrl && <PublishedAt url={plan.portalUrl} client={whose} />}
      {html !== null && <PagePreview title="Portal preview" html={html} />}
    </BuilderBox>
  );
}
