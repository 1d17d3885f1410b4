/*
 * Runs the redirects dialog in two stages that share the kept map state. As long as nothing has
 * been read, it shows the form; once readMap has stored a result, the same component shows the
 * findings, the checks, the export and the conflicts instead. Going back to the form means setting
 * `read` to null. An export has to be announced with beginExport before the request is sent, so
 * that its leftovers are stored only if nothing has changed since.
 */
import { useRef } from "react";
import { NO_RANK_MATH_EXPORT } from "../../../common/cowork/redirects.js";
import { Button } from "../../kit/button.js";
import { DialogFooter } from "../../kit/dialog-footer.js";
import { downloadTextFile } from "../../kit/download.js";
import { UnsavedMark } from "../../kit/forms/unsaved-mark.js";
import { Modal } from "../../kit/modal.js";
import { longCall, rpc } from "../../kit/rpc.js";
import { showToast } from "../../kit/toast-store.js";
import { useAction } from "../../kit/use-action.js";
import type { ChipScreenProps } from "../chip-screens.js";
import { ChipPreviewLayout } from "../chips/chip-preview-layout.js";
import { DeadUrlMatcher } from "./dead-url-matcher.js";
import { MapForm, SiteField } from "./map-form.js";
import { heldDecision, RedirectConflicts, useDecisions } from "./redirect-conflicts.js";
import { ExportBox } from "./redirect-export.js";
import {
  beginExport,
  changeMap,
  exportInput,
  filesToRead,
  isNothingLeft,
  leftByHand,
  type RedirectMap,
  readMap,
  useIsReading,
  useMapDraft,
  useRedirectMap,
} from "./redirect-map.js";
import { AnalysisSummary, MapChecks } from "./redirect-summary.js";

/** Corrects a site's redirects, and finds new destinations for addresses that no longer exist. */
export function RedirectsWorkflow({ onBack, onClose }: ChipScreenProps) {
  const map = useRedirectMap();
  const draft = useMapDraft();
  const isReading = useIsReading();
  // This is the only switch between the two stages. The hooks have to stay above it, because React
  // needs the same hooks in each render.
  if (map.read) return <ReadMap map={map} read={map.read} onBack={onBack} onClose={onClose} />;
  // Pasted text counts as a file here, so the button also works if no file was chosen.
  const files = filesToRead(map);
  // The draft covers only the typed fields. The chosen files are in the kept state, so they have
  // to be emptied separately; the footer passes this function in place of the draft's own discard.
  const reset = () => {
    draft.discard();
    changeMap({ files: [] });
  };
  const footer = (
    <DialogFooter onBack={onBack}>
      <UnsavedMark draft={{ ...draft, discard: reset }} />
      <Button
        type="button"
        variant="primary"
        disabled={files.length === 0 || isReading}
        onClick={() => void readMap(files, map.siteUrl)}
      >
        {isReading ? "Reading…" : "Read the map"}
      </Button>
    </DialogFooter>
  );
  return (
    <Modal open title="Redirects" size="xl" onClose={onClose} footer={footer}>
      <ChipPreviewLayout chipId="redirects">
        <MapForm map={map} />
      </ChipPreviewLayout>
    </Modal>
  );
}

interface ReadMapProps extends Pick<ChipScreenProps, "onBack" | "onClose"> {
  map: RedirectMap;
  read: NonNullable<RedirectMap["read"]>;
}

function ReadMap({ map, read, onBack, onClose }: ReadMapProps) {
  const { analysis, files } = read;
  const { siteUrl, projectId } = map;
  // Tells closeIfHere whether this dialog is still in the document when a start has finished.
  const element = useRef<HTMLDivElement>(null);
  const decisions = useDecisions(projectId);
  const { conflicts } = analysis;
  // If the decisions can't be read, all conflicts look undecided. `undecided` is 0 then, so that the user isn't asked
  // to decide them again.
  const isDecided = (conflict: (typeof conflicts)[number]) => {
    // A stored decision isn't enough. heldDecision also has to accept it for the conflict as it is
    // in this map, so a decision for a destination that is no longer offered counts as undecided,
    // unless the user typed it.
    const decision = decisions.byFinding?.get(conflict.findingId);
    return decision !== undefined && heldDecision(decision, conflict, siteUrl) !== null;
  };
  const undecided = decisions.problem ? 0 : conflicts.filter((each) => !isDecided(each)).length;
  // Null if no file was read as a Rank Math export. The export button then has an obstacle, and
  // the export box offers a way to add the file.
  const input = exportInput(read);
  const left = leftByHand(map);
  const exportBox = useRef<HTMLElement>(null);
  // Carries the function from the click that starts an export to onDone, which runs after the
  // answer. A ref keeps it across renders without causing one.
  const keepLeft = useRef<ReturnType<typeof beginExport>>(null);
  const build = useAction(rpc.seo.exportCorrected, {
    trpc: longCall,
    failureText: "Couldn't build the export",
    // The file is downloaded in any case. Only storing the leftovers depends on whether the map or
    // the decisions have changed, which the kept function checks.
    onDone: ({ text, filename, summary, skippedMultiSource, unsafeDeletions, otherFiles, circles }) => {
      downloadTextFile(text, "text/csv", filename);
      const byHand = { skippedMultiSource, unsafeDeletions, otherFiles, circles };
      keepLeft.current?.(byHand);
      showToast(summary, "success");
      // Waits for the next frame, because the list that was just stored has to be rendered before
      // the box can be scrolled to. If nothing is left to do, the view stays where it is.
      if (!isNothingLeft(byHand)) requestAnimationFrame(() => exportBox.current?.scrollIntoView());
    },
  });
  // If the user has left this dialog in the meantime, another one may be open now. Don't close that.
  const closeIfHere = () => {
    if (element.current?.isConnected) onClose();
  };
  // "Read another map" also empties the files, so the form starts without them. "Add it" in the
  // export box keeps them, so the user only has to add the one that is needed.
  const footer = (
    <DialogFooter onBack={onBack}>
      <Button type="button" onClick={() => changeMap({ read: null, files: [], byHand: null })}>
        Read another map
      </Button>
      <Button
        type="button"
        variant="primary"
        obstacle={input ? null : NO_RANK_MATH_EXPORT}
        disabled={build.isBusy}
        onClick={() => {
          if (!input) return;
          // Has to come before the request. It puts a new object into the state, and the leftovers
          // are accepted later only if that same object is still there.
          keepLeft.current = beginExport();
          build.run({ slug: projectId ?? "", siteUrl, ...input });
        }}
      >
        {build.isBusy ? "Building…" : "Export the corrected map"}
      </Button>
    </DialogFooter>
  );
  return (
    <Modal open title="Redirects" size="xl" onClose={onClose} footer={footer}>
      <div ref={element} className="flex flex-col gap-6">
        <AnalysisSummary analysis={analysis} />
        {/* Depends on the site that was known when the map was read, so that the field stays while the user types into it. */}
        {!read.hadSite && (
          <SiteField
            siteUrl={siteUrl}
            hint={
              conflicts.length > 0
                ? "Add the site URL to open these pages and check them before deciding."
                : undefined
            }
          />
        )}
        <MapChecks files={files} siteUrl={siteUrl} onStarted={closeIfHere} />
        <DeadUrlMatcher files={files} siteUrl={siteUrl} projectId={projectId} onStarted={closeIfHere} />
        {(input || conflicts.length > 0 || !isNothingLeft(left)) && (
          <ExportBox
            ref={exportBox}
            conflicts={decisions.problem ? null : conflicts.length}
            undecided={undecided}
            byHand={left}
            missing={
              !input && (
                <p className="flex flex-wrap items-center gap-2 text-warn">
                  {NO_RANK_MATH_EXPORT}
                  <Button
                    type="button"
                    size="sm"
                    onClick={() => changeMap({ read: null, files, byHand: null })}
                  >
                    Add it
                  </Button>
                </p>
              )
            }
          />
        )}
        <RedirectConflicts map={map} conflicts={conflicts} decisions={decisions} undecided={undecided} />
      </div>
    </Modal>
  );
}
