/*
 * Sends the result of a cowork run to its chosen destination and shows where it ended up. A click
 * makes the delivery call under a name that belongs to the item, then loads the items again. The
 * label and the target below it are derived from the item's links, not from the answer to the
 * call. Pages and PDFs are downloaded as base64 and previewed in a dialog. Delivering and opening
 * report failures through the same store, keyed by item id.
 */
import { useRef, useState } from "react";
import {
  RESULT_DESTINATIONS,
  RESULT_FORMATS,
  type ResultChoice,
  resultChoiceOf,
  resultFilePath,
} from "../../../common/cowork/results.js";
import { isObject } from "../../../common/json.js";
import { gmailDraftUrl } from "../../../common/mail/gmail-pages.js";
import { Button } from "../../kit/button.js";
import { downloadBase64File } from "../../kit/download.js";
import { errorSentence } from "../../kit/error-sentence.js";
import { ExternalLink, openExternalLink } from "../../kit/external-link.js";
import { Failure } from "../../kit/failure.js";
import { FilePreview, type PreviewedFile } from "../../kit/file-preview.js";
import { returnFocus } from "../../kit/layer.js";
import { LinkButton } from "../../kit/link-button.js";
import { Spinner } from "../../kit/loading.js";
import { Modal } from "../../kit/modal.js";
import { longCall, type RpcOutputs, server } from "../../kit/rpc.js";
import { type CoworkItem, refreshCowork } from "../../shell/cowork/cowork-items.js";
import { KeptState, useKeptState } from "../../shell/kept-state.js";
import { openWhenMade } from "../../shell/open-when-made.js";
import { runOnceAtATime, useIsUnderWay } from "../../shell/under-way.js";
import { RailSection } from "../rail-section.js";
import { downloadRunFile } from "../session/rail/run-files.js";
import { savedRunFile } from "./saved-run-file.js";

export interface RunResultDeliveryProps {
  item: CoworkItem;
  /** The files of the run. Undefined until they are known. */
  files: RpcOutputs["coworker"]["sessionStatus"]["files"] | undefined;
}

type Delivery = RpcOutputs["coworker"]["deliverRunResult"];

/**
 * The keys are also the content types that `open` accepts, so a new kind of preview needs a title
 * here.
 */
const FILE_TITLES = { "text/html": "The page", "application/pdf": "The PDF" };

/**
 * Why a result could not be delivered, by item. Kept while the user is elsewhere, because saving to Google takes
 * minutes.
 */
const problems = new KeptState<Record<string, string | undefined>>({});

/** Delivers the result of a chip to where the user chose in its form. Part of the rail next to the run's session. */
export function RunResultDelivery({ item, files }: RunResultDeliveryProps) {
  const { id: itemId } = item;
  const choice = resultChoiceOf(item);
  // The same name goes to `runOnceAtATime` and `useIsUnderWay`, which ties the disabled button to
  // the running delivery. It contains the item id, so deliveries of different items don't block
  // each other.
  const name = `cowork delivery ${itemId}`;
  const isBusy = useIsUnderWay(name);
  const problem = useKeptState(problems, (all) => all[itemId]);
  const [shown, show] = useState<PreviewedFile & { title: string }>();
  const button = useRef<HTMLButtonElement>(null);
  // Has to stay below the hooks, because React needs the same hooks to run on each render.
  if (!choice) return null;
  const delivery = deliveredOf(item);
  // The slash in front of both sides makes only whole path segments match. If the expected path
  // were "result.pdf", then "out/result.pdf" would match, but "old-result.pdf" would not.
  const resultFile = files?.find(({ path }) => `/${path}`.endsWith(`/${resultFilePath(choice.format)}`));
  const fail = (error: unknown, otherwise: string) =>
    problems.change({ [itemId]: errorSentence(error, otherwise) });

  const open = async (path: string | undefined, contentType: keyof typeof FILE_TITLES) => {
    const { boardProjectSlug: slug, boardCardId: cardId } = item.links ?? {};
    problems.change({ [itemId]: undefined });
    try {
      // Thrown inside the `try`, so that a missing path is reported in the same way as a failed
      // download.
      if (!path) throw new Error("Couldn't open the file");
      const request = {
        slug: String(slug),
        cardId: String(cardId),
        path,
        asPage: contentType === "text/html",
      };
      // Don't use the cache, because a large file would stay in it.
      const { base64 } = await server.coworker.downloadSessionFile.query(request);
      show({ contentType, base64, title: FILE_TITLES[contentType] });
    } catch (error) {
      fail(error, "Couldn't open the file");
    }
  };
  const deliver = () =>
    runOnceAtATime(name, async () => {
      // Clears the message of the last attempt, which would otherwise stay next to the result of a
      // successful retry.
      problems.change({ [itemId]: undefined });
      // Comes before the long call, because browsers may block a window that is opened long after
      // the click.
      const lead = openWhenMade("The result is in Google Drive.");
      try {
        const made = await server.coworker.deliverRunResult.mutate({ itemId }, longCall);
        // Loads the item again, because it now says where its result is.
        await refreshCowork();
        // Only these two kinds open by themselves. A PDF, a Word file or a Gmail draft appears as
        // a target under the button once the item is loaded again.
        if (made.kind === "drive") lead(() => void openExternalLink(made.url));
        // Shows the run's own HTML file, as it was known at the time of the click. Not awaited, so
        // the delivery ends without waiting for the download, and `open` reports its own errors.
        if (made.kind === "page") void open(resultFile?.path, "text/html");
      } catch (error) {
        fail(error, "Couldn't deliver the result");
      }
    });
  return (
    <RailSection title="Result">
      <p className="text-label text-muted">
        {RESULT_FORMATS[choice.format].label}, {RESULT_DESTINATIONS[choice.destination].label}
      </p>
      <Button
        ref={button}
        type="button"
        size="sm"
        // If there is a PDF already, this button is less prominent than the one that opens the PDF.
        variant={delivery?.kind === "pdf" ? "ghost" : "secondary"}
        disabled={!resultFile || isBusy}
        onClick={() => void deliver()}
      >
        {isBusy && <Spinner />}
        {deliverLabel(choice, delivery)}
      </Button>
      {files && !resultFile && (
        <p className="text-label text-faint">The Agent hasn't written the result yet.</p>
      )}
      {delivery && (
        <DeliveryTarget
          item={item}
          delivery={delivery}
          onOpenPdf={(path) => void open(path, "application/pdf")}
        />
      )}
      <Failure>{problem}</Failure>
      {shown && (
        <Modal
          open
          title={shown.title}
          size="reading"
          onClose={() => {
            show(undefined);
            // This button was disabled while the page was being made, so it has lost the focus.
            if (shown.contentType === "text/html") returnFocus(button);
          }}
          footer={shown.contentType === "application/pdf" && <DownloadPdf file={shown} delivery={delivery} />}
        >
          <FilePreview file={shown} />
        </Modal>
      )}
    </RailSection>
  );
}

/**
 * The links are stored data, so their shape is checked before use. Anything unknown counts as not
 * delivered, and the button then shows its first label.
 */
function deliveredOf({ links }: CoworkItem): Delivery | undefined {
  const stored = links?.delivered;
  return isDelivery(stored) ? stored : undefined;
}

function isDelivery(value: unknown): value is Delivery {
  if (!isObject(value)) return false;
  // Maps each kind to the property that must be a string. For example, `{ kind: "drive" }` without
  // a `url` is rejected, because the link would have no target. A page needs nothing but its kind,
  // so it names `kind` itself.
  const needed = { page: "kind", drive: "url", docx: "path", pdf: "path", "gmail-draft": "draftId" };
  // Searches the entries instead of indexing the object, so that a stored kind such as
  // "constructor" can't match an inherited property.
  const entry = Object.entries(needed).find(([kind]) => kind === value.kind);
  return entry !== undefined && typeof value[entry[1]] === "string";
}

/**
 * An earlier delivery takes precedence over the choice in the form. With a Gmail destination, the
 * label is "Save as a Gmail draft" at first and "Save again" once a draft exists. A delivered page
 * is passed over, because opening it again is the same action as before.
 */
function deliverLabel({ format, destination }: ResultChoice, delivery: Delivery | undefined): string {
  if (delivery?.kind === "pdf") return "Make the PDF again";
  if (delivery && delivery.kind !== "page") return "Save again";
  if (destination === "gmail-draft") return "Save as a Gmail draft";
  if (destination === "google-drive") return "Save to your Google Drive";
  return format === "pdf" ? "Make the PDF" : "Open the page";
}

function DownloadPdf({ file, delivery }: { file: PreviewedFile; delivery: Delivery | undefined }) {
  // Falls back to the fixed name both when the delivery isn't a PDF and when its name is missing
  // or empty.
  const name = (delivery?.kind === "pdf" && delivery.name) || "result.pdf";
  return (
    <Button type="button" onClick={() => downloadBase64File(file.base64, file.contentType, name)}>
      Download
    </Button>
  );
}

interface DeliveryTargetProps {
  item: CoworkItem;
  delivery: Delivery;
  onOpenPdf: (path: string) => void;
}

function DeliveryTarget({ item, delivery, onOpenPdf }: DeliveryTargetProps) {
  switch (delivery.kind) {
    case "pdf":
      return (
        <Button type="button" size="sm" onClick={() => onOpenPdf(delivery.path)}>
          Open the PDF
        </Button>
      );
    case "drive":
      return <ExternalLink href={delivery.url}>Open in Google Drive</ExternalLink>;
    case "docx": {
      // Null if the file isn't directly in an output folder or the item has no linked card. The
      // path is then shown as plain text instead of a download link.
      const file = savedRunFile(item, delivery.path);
      return (
        <p className="text-label wrap-anywhere text-muted">
          {delivery.reason
            ? `Claude could not make a Google Doc (${delivery.reason})`
            : "Google Drive wasn't reachable"}
          , so a Word file was saved{file ? ": " : ` to: ${delivery.path}`}
          {file && (
            <LinkButton onClick={() => void downloadRunFile(file.card, file.path)}>{file.name}</LinkButton>
          )}
        </p>
      );
    }
    case "gmail-draft":
      return (
        <div className="flex flex-col gap-1 text-label">
          <p className="text-muted">Saved as a draft in your Gmail.</p>
          <ExternalLink href={gmailDraftUrl(delivery.draftId)}>Open the draft</ExternalLink>
          {delivery.url && <ExternalLink href={delivery.url}>Open in Google Drive</ExternalLink>}
        </div>
      );
    // Nothing to link to: the page opens in the dialog, and the main button opens it again.
    case "page":
      return null;
  }
}
