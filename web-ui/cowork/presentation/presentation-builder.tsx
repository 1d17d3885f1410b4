/*
 * Shows the dialog in which a plan becomes a presentation, a portal, background scenes and a
 * creative kit. The item is read from the shared cowork items, so a refresh after publishing or
 * generating brings new addresses and statuses into the dialog. One set of design choices is held
 * here and used by both the presentation and the portal. The presentation's page comes from
 * `useDeck`, and the footer's actions work on exactly that page. Without a plan, the parts that
 * belong to the presentation are left out.
 */
import { useEffect, useEffectEvent, useMemo, useRef, useState } from "react";
import type { PresentationChoices } from "../../../common/cowork/plans/presentation.js";
import { formerClient } from "../../../common/cowork/plans/published-proposal.js";
import { hasPlan, readPlan } from "../../../common/cowork/plans/read-plan.js";
import { Button } from "../../kit/button.js";
import { DialogFooter } from "../../kit/dialog-footer.js";
import { downloadBase64File, downloadTextFile } from "../../kit/download.js";
import { Spinner } from "../../kit/loading.js";
import { Modal } from "../../kit/modal.js";
import { longCall, rpc } from "../../kit/rpc.js";
import { showToast } from "../../kit/toast-store.js";
import { useAction } from "../../kit/use-action.js";
import { refreshCowork, useCoworkItem } from "../../shell/cowork/cowork-items.js";
import { FeatureGateReason, useFeatureGate } from "../../shell/feature-gate.js";
import { OptionChips } from "../plans/option-chips.js";
import { PublishedAt } from "../plans/plan-document.js";
import { CreativeKitBox } from "./creative-kit-box.js";
import { DeadButtonNote } from "./dead-button-note.js";
import {
  FIRST_DIRECTION,
  PRESENTATION_DEPTHS,
  PRESENTATION_DYNAMISM,
  PRESENTATION_FORMATS,
  PRESENTATION_MOODS,
  presentationFileName,
  randomDirection,
} from "./direction.js";
import { PagePreview } from "./page-preview.js";
import { PortalBox } from "./portal-box.js";
import { SceneBox } from "./scene-box.js";
import { ToConfirmNote } from "./to-confirm-note.js";
import { useDeck } from "./use-deck.js";

interface PresentationBuilderProps {
  itemId: string;
  planTitle: string;
  onClose: () => void;
}

/** Turns a finished plan into what its client sees. A proposal without a plan has no presentation, only a portal. */
export function PresentationBuilder({ itemId, planTitle, onClose }: PresentationBuilderProps) {
  const item = useCoworkItem(itemId);
  const output = item?.output;
  // The item can be missing, so `output` may be undefined here. The plan is read again only when
  // the output is another object, not on each render, for example when a mood is chosen.
  const plan = useMemo(() => readPlan(output), [output]);
  // False turns off the request in `useDeck`, so `html` stays null, and the footer then offers
  // nothing but Close.
  const hasDeck = hasPlan(output);
  // Kept in this component's state, so the choices start from `FIRST_DIRECTION` again when the
  // builder is mounted anew. Changing them builds nothing by itself.
  const [choices, choose] = useState(FIRST_DIRECTION);
  const { html, build } = useDeck(itemId, hasDeck, plan);
  const preview = useRef<HTMLDivElement>(null);
  // Scroll to the preview, because it is below everything else.
  const showPreview = () => requestAnimationFrame(() => preview.current?.scrollIntoView());
  // The effect below depends on this flag instead of the page's text. Otherwise it would run for
  // each new design or image.
  const isThere = html !== null;
  // An effect event, so that the effect can call it without listing it as a dependency.
  const showAtFirst = useEffectEvent(() => {
    // Don't scroll away from a user who is already typing.
    if (!document.activeElement?.matches("input, textarea")) showPreview();
  });
  // Remembers that the preview has appeared once. If the page went away and came back, the user
  // would not be scrolled to it a second time.
  const wasThere = useRef(false);
  // Covers a stored page that arrives after the dialog has opened. A build that the user asks for
  // scrolls through `showPreview` in the footer instead, even when a page was already there.
  useEffect(() => {
    if (!isThere || wasThere.current) return;
    wasThere.current = true;
    showAtFirst();
  }, [isThere]);
  // Build is the primary button only until there is a page. After that it becomes a secondary
  // Rebuild, because Publish in `DeckActions` is then the primary one.
  const footer = (
    <DialogFooter onCancel={onClose} cancelLabel="Close">
      {hasDeck && (
        <Button
          type="button"
          variant={html === null ? "primary" : "secondary"}
          disabled={build.isBusy}
          onClick={() => build.run({ itemId, choices }, showPreview)}
        >
          {build.isBusy ? "Building..." : html === null ? "Build" : "Rebuild"}
        </Button>
      )}
      {html !== null && <DeckActions itemId={itemId} planTitle={planTitle} html={html} />}
    </DialogFooter>
  );
  // `open` is constant, so the dialog goes away only when the parent stops rendering this
  // component in response to `onClose`.
  return (
    <Modal open title="Build presentation" size="xl" onClose={onClose} footer={footer}>
      <div className="flex flex-col gap-5">
        <Direction choices={choices} onChange={choose} hasDeck={hasDeck} />
        {hasDeck && <SceneBox itemId={itemId} status={plan.assetStatus} />}
        <PortalBox
          itemId={itemId}
          plan={plan}
          choices={choices}
          hasDeck={hasDeck}
          formerClient={item && formerClient(item)}
        />
        <CreativeKitBox itemId={itemId} plan={plan} />
        {build.isBusy && (
          <p role="status" className="flex items-center gap-2 text-muted">
            <Spinner />
            Composing a unique design...
          </p>
        )}
        {html !== null && (
          // Once the page is published, its address appears above the preview. If the browser kept the preview in
          // place, the user wouldn't see the address.
          <div ref={preview} className="flex scroll-mt-4 flex-col gap-3 [overflow-anchor:none]">
            {plan.publishedUrl && <PublishedAt url={plan.publishedUrl} />}
            <PagePreview title="Presentation preview" html={html} />
          </div>
        )}
        {hasDeck && html === null && !build.isBusy && (
          <p className="text-muted">
            Pick a direction and Build to preview a unique presentation. Every build is visually distinct.
          </p>
        )}
      </div>
    </Modal>
  );
}

interface DirectionProps {
  choices: PresentationChoices;
  onChange: (choices: PresentationChoices) => void;
  hasDeck: boolean;
}

/**
 * Holds no state of its own. Each control hands a complete set of choices to `onChange`, copied
 * from the current one with a single field replaced, so a field without a visible control keeps
 * its value. Depth is such a field when there is no presentation.
 */
function Direction({ choices, onChange, hasDeck }: DirectionProps) {
  const { mood, format, dynamism, depth } = choices;
  return (
    <div className="flex flex-col items-start gap-4">
      <div className="grid w-full gap-4 sm:grid-cols-2">
        <OptionChips
          label="Mood"
          opts={PRESENTATION_MOODS}
          value={mood}
          onChange={(chosen) => onChange({ ...choices, mood: chosen })}
        />
        <OptionChips
          label="Format"
          opts={PRESENTATION_FORMATS}
          value={format}
          onChange={(chosen) => onChange({ ...choices, format: chosen })}
        />
        <OptionChips
          label="Dynamism"
          opts={PRESENTATION_DYNAMISM}
          value={dynamism}
          onChange={(chosen) => onChange({ ...choices, dynamism: chosen })}
        />
        {hasDeck && (
          <OptionChips
            label="Depth"
            opts={PRESENTATION_DEPTHS}
            value={depth}
            onChange={(chosen) => onChange({ ...choices, depth: chosen })}
          />
        )}
      </div>
      <button type="button" className="sentence-link" onClick={() => onChange(randomDirection(choices))}>
        Surprise me
      </button>
    </div>
  );
}

/**
 * Downloads, converts or publishes the page it is given. That is the page without the base tag,
 * which `PagePreview` adds only to its own copy, so the exported links keep their normal meaning.
 */
function DeckActions({ itemId, planTitle, html }: { itemId: string; planTitle: string; html: string }) {
  // Only Publish depends on this gate. Both downloads stay available when it is off.
  const gate = useFeatureGate("reviewLinks");
  const pdf = useAction(rpc.coworker.planPdf, {
    trpc: longCall,
    // The PDF arrives as base64 text and gets the same name as the HTML download, apart from the
    // extension.
    onDone: ({ pdfBase64 }) =>
      downloadBase64File(pdfBase64, "application/pdf", presentationFileName(planTitle, "pdf")),
  });
  const publish = useAction(rpc.coworker.publishPlan, {
    trpc: longCall,
    onDone: ({ url }) => {
      showToast(`Published: ${url}`, "success");
      // Loads the item with its `publishedUrl`, which the builder shows above the preview. The
      // toast doesn't wait for it.
      void refreshCowork();
    },
  });
  return (
    <>
      <Button
        type="button"
        onClick={() => downloadTextFile(html, "text/html", presentationFileName(planTitle, "html"))}
      >
        Download HTML
      </Button>
      <Button type="button" disabled={pdf.isBusy} onClick={() => pdf.run({ html })}>
        {pdf.isBusy ? "PDF..." : "Download PDF"}
      </Button>
      <FeatureGateReason subject="Client review links" reason={gate.reason} />
      <DeadButtonNote html={html} />
      <ToConfirmNote html={html} />
      <Button
        type="button"
        variant="primary"
        disabled={publish.isBusy || !gate.on}
        onClick={() => publish.run({ itemId, html })}
      >
        {publish.isBusy ? "Publishing..." : "Publish"}
      </Button>
    </>
  );
}
