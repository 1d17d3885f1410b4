/*
 * Places a chip's form beside a panel that previews the chip's result. The layout reads the
 * preview record, reduces it to a state and hands both to the panel, which picks a heading,
 * fetches the preview file and shows the text or button for that state. The button asks the server
 * for a new preview and then invalidates the cached record, so the layout reads it again and the
 * panel moves on. While a preview is being made, the layout keeps polling until the state changes.
 */
import { skipToken } from "@tanstack/react-query";
import type { ReactNode } from "react";
import { Button } from "../../kit/button.js";
import { errorSentence } from "../../kit/error-sentence.js";
import { FilePreview } from "../../kit/file-preview.js";
import { Spinner } from "../../kit/loading.js";
import { cloudRead, longCall, rpc } from "../../kit/rpc.js";
import { showToast } from "../../kit/toast-store.js";
import { useAction } from "../../kit/use-action.js";
import { pageCache } from "../../shell/page-cache.js";
import {
  type ChipPreview,
  chipPreviewState,
  minutesText,
  PREVIEW_HEADINGS,
  type PreviewState,
  previewToShow,
} from "./preview-state.js";

const POLL_MS = 15_000;

interface ChipPreviewLayoutProps {
  chipId: string;
  /** Whether the dialog stays wide even if there is nothing to show next to the form. */
  isWide?: boolean;
  /** Shown next to the form, above the preview. */
  beside?: ReactNode;
  children: ReactNode;
}

/** Shows a chip's form next to a preview of its result, if there is one. */
export function ChipPreviewLayout({ chipId, isWide, beside, children }: ChipPreviewLayoutProps) {
  const preview = rpc.capabilities.preview.useQuery(
    { id: chipId },
    {
      ...cloudRead,
      retry: false,
      // Checked against the newest data after each read, so polling stops by itself once the state
      // is no longer "making". Without data the state is "empty", so a failed first read doesn't
      // start the interval.
      refetchInterval: ({ state }) => (chipPreviewState(state.data) === "making" ? POLL_MS : false),
    },
  ).data;
  const state = chipPreviewState(preview);
  // Null while nothing has loaded as well as for "empty". The comparison also narrows the type of
  // `state` to what the panel accepts.
  const shown = preview && state !== "empty" ? { preview, state } : null;
  // Only undefined counts as absent here: a `beside` of null would still open the column.
  const hasColumn = shown !== null || beside !== undefined;
  return (
    // The elements must be the same with and without a preview. Otherwise the form would be mounted again, and lose the
    // cursor and the chosen file.
    <div
      data-one-column={hasColumn || isWide ? undefined : ""}
      className={hasColumn ? "flex flex-wrap items-start gap-6" : "min-w-0"}
    >
      <div className={hasColumn ? "min-w-0 flex-1 basis-96" : "min-w-0"}>{children}</div>
      {hasColumn && (
        // Stays visible while the user scrolls through the form.
        <div className="sticky top-0 flex w-full max-w-104 flex-col gap-6">
          {beside}
          {shown && <ChipPreviewPanel chipId={chipId} {...shown} />}
        </div>
      )}
    </div>
  );
}

interface PanelProps {
  chipId: string;
  preview: ChipPreview;
  state: Exclude<PreviewState, "empty">;
}

function ChipPreviewPanel({ chipId, preview, state }: PanelProps) {
  const which = previewToShow(state, preview);
  // With skipToken the query stays idle, and `file` stays undefined. `which` is part of the input,
  // so each value of it has its own cache entry.
  const file = rpc.capabilities.previewFile.useQuery(which ? { id: chipId, which } : skipToken, {
    ...cloudRead,
    retry: false,
  }).data;
  return (
    <aside
      aria-labelledby="chip-preview"
      className="flex flex-col gap-3 rounded-card border border-hairline p-4"
    >
      <h3 id="chip-preview" className="flex items-center gap-2 font-semibold">
        {state === "making" && <Spinner />}
        {PREVIEW_HEADINGS[state]}
      </h3>
      <PreviewTexts chipId={chipId} preview={preview} state={state} />
      {file && <FilePreview file={file} />}
    </aside>
  );
}

function PreviewTexts({ chipId, preview, state }: PanelProps) {
  const { sample, reviewSample, canMake } = preview;
  const note = "text-label text-muted";
  // There is no default case, so a state that is added to PreviewState shows no text until it gets
  // a case here.
  switch (state) {
    case "yours":
      return sample && <p className={note}>Made from a sample request: “{sample.summary}”</p>;
    // The duration is compared with null, so that a sample of 0 seconds would still get its line.
    // minutesText turns 20 seconds into "1 minute".
    case "offer":
      return (
        <>
          {reviewSample && <p className={note}>Showing the example from the chip's review.</p>}
          <MakeButton chipId={chipId}>Make a preview in your brand</MakeButton>
          {reviewSample?.seconds != null && (
            <p className={note}>The review sample took about {minutesText(reviewSample.seconds)}.</p>
          )}
        </>
      );
    case "making":
      return (
        <p className={note}>
          {reviewSample && "Showing the example from the chip's review until yours is ready. "}
          You can run the chip now; you don't have to wait.
        </p>
      );
    case "previous":
      return (
        <>
          <p className={note}>This chip or your brand changed since this preview was made.</p>
          {canMake && <MakeButton chipId={chipId}>Make a new one</MakeButton>}
        </>
      );
    case "failed":
      return (
        <>
          <p className={note}>Your preview couldn't be made.</p>
          {canMake && <MakeButton chipId={chipId}>Try again</MakeButton>}
        </>
      );
    case "example":
      return <p className={note}>An example from the chip's review.</p>;
  }
}

function MakeButton({ chipId, children }: { chipId: string; children: string }) {
  // Makes the layout's query read the record again. If that record is now in the "making" state,
  // this read is also what sets the polling going.
  const refresh = () => void pageCache.capabilities.preview.invalidate({ id: chipId });
  const make = useAction(rpc.capabilities.makePreview, {
    trpc: longCall,
    // The call can succeed without starting a preview, as with "busy" and "no-sample". The record
    // is read again in these cases too, because the shown state may be out of date.
    onDone: ({ result }) => {
      if (result === "busy") showToast("A preview is already being made for this chip.", "info");
      if (result === "no-sample")
        showToast("This chip has no sample request to make a preview from.", "warn");
      refresh();
    },
    // A failed call doesn't prove that nothing changed on the server, so the record is read again
    // here as well.
    onFailed: (error) => {
      showToast(errorSentence(error), "error");
      refresh();
    },
  });
  return (
    <Button
      type="button"
      size="sm"
      className="self-start"
      disabled={make.isBusy}
      onClick={() => make.run({ id: chipId })}
    >
      {make.isBusy && <Spinner />}
      {children}
    </Button>
  );
}
