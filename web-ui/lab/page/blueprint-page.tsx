/*
 * Puts together the screen of one open blueprint: the bar with its actions, the breadcrumbs, the
 * board editor and the dialogs on top. useBlueprint supplies the lab handle and the loaded data,
 * and the hooks for build, export and sync work on that same handle. The open board's key is
 * shared by the breadcrumbs, the editor, the export of the current board and the presentation.
 * Export and sync both draw pictures, so each blocks the other while it runs.
 */
import { useEffect, useRef, useState } from "react";
import { Button } from "../../kit/button.js";
import { DropdownMenu } from "../../kit/dropdown-menu.js";
import { Failure } from "../../kit/failure.js";
import { isFocusFree } from "../../kit/focus-free.js";
import { useLayer } from "../../kit/layer.js";
import { Delayed, Waiting } from "../../shell/on-demand.js";
import { BoardEditor, type BoardEditorHandle } from "../editor/board-editor.js";
import { syncButtonLabel } from "../pictures/run-sync-images.js";
import { BlueprintBar, RenderingNote, SaveIndicator } from "./blueprint-bar.js";
import { Breadcrumbs } from "./breadcrumbs.js";
import { BuildDialog } from "./build-dialog.js";
import { PresentMode } from "./present-mode.js";
import { ImagesFailedDialog, SyncNotices } from "./sync-notices.js";
import { useBlueprint } from "./use-blueprint.js";
import { useBuild } from "./use-build.js";
import { useExport } from "./use-export.js";
import { useOpenBoard } from "./use-open-board.js";
import { useSync } from "./use-sync.js";

interface BlueprintPageProps {
  id: string;
  onBack: () => void;
}

/** The screen of one Lab. Its key must be the id of the Lab, because its state belongs to that Lab. */
export function BlueprintPage({ id, onBack }: BlueprintPageProps) {
  const { lab, blueprint, failure } = useBlueprint(id);
  // This key is also the React key of BoardEditor, so opening another board mounts a new editor
  // and drops the component state of the old one.
  const { boardKey, openBoard } = useOpenBoard(lab, blueprint);
  const [isPresenting, setPresenting] = useState(false);
  const build = useBuild(lab);
  const exporting = useExport(lab);
  const syncing = useSync(lab);
  // Lets the Escape handler reach the editor. It is null until the blueprint has loaded, because
  // the editor isn't rendered before.
  const editor = useRef<BoardEditorHandle>(null);
  const element = useRef<HTMLDivElement>(null);

  const isExporting = exporting.progress !== null;
  // Covers an export and each state of the sync pictures except "idle". "failed" counts too, so
  // Present, Export, Sync and leaving by Escape stay blocked while the dialog about failed images
  // is shown.
  const isDrawing = isExporting || syncing.images.kind !== "idle";
  useLayer({
    isOpen: true,
    element,
    // Escape first goes to the editor: if deselect returns true, the page stays open. Otherwise
    // the user goes back to the list. Without an editor the optional call gives undefined, so
    // Escape goes back at once. While pictures are drawn it does nothing, which keeps the page
    // mounted.
    onEscape: () => {
      if (!isDrawing && !editor.current?.deselect()) onBack();
    },
  });
  useEffect(() => {
    // Runs once on mount. The tabIndex of -1 lets the root element take the focus without becoming
    // a stop for the Tab key.
    if (isFocusFree()) element.current?.focus();
  }, []);

  // Boards with 0 and 3 nodes give false. Boards with 0 and 0, no boards at all or a blueprint
  // that is still loading give true, and Build then gets a text that says what to do first.
  const isEmpty = !blueprint || Object.values(blueprint.boards).every(({ nodes }) => nodes.length === 0);
  return (
    <div ref={element} tabIndex={-1} className="@container flex min-h-0 flex-1 flex-col outline-none">
      <BlueprintBar lab={lab} blueprint={blueprint} onBack={onBack}>
        <Button
          type="button"
          size="sm"
          disabled={!blueprint || build.isBusy}
          obstacle={isEmpty ? "Add something to the map first." : null}
          onClick={() => void build.check()}
        >
          Build
        </Button>
        <SaveIndicator lab={lab} />
        {exporting.progress && <RenderingNote {...exporting.progress} />}
        <Button
          type="button"
          variant="ghost"
          size="sm"
          title="Present full-screen"
          data-help="lab#share"
          disabled={!blueprint || isDrawing}
          onClick={() => setPresenting(true)}
        >
          Present
        </Button>
        <span data-help="lab#share">
          {isDrawing || !blueprint ? (
            <Button type="button" variant="ghost" size="sm" disabled>
              Export ▾
            </Button>
          ) : (
            <DropdownMenu
              trigger="Export ▾"
              triggerVariant="ghost"
              align="right"
              items={[
                { label: "PNG — current board", onSelect: () => exporting.exportBoard(boardKey, "png") },
                { label: "SVG — current board", onSelect: () => exporting.exportBoard(boardKey, "svg") },
                { label: "All boards (.zip)", onSelect: exporting.exportAll },
              ]}
            />
          )}
        </span>
        <Button
          type="button"
          size="sm"
          data-help="lab#share"
          disabled={!blueprint || syncing.isSyncing || isDrawing}
          onClick={syncing.sync}
          className="digits"
        >
          {syncButtonLabel(syncing.images, syncing.isSyncing)}
        </Button>
      </BlueprintBar>
      <SyncNotices
        failure={syncing.failure}
        warnings={syncing.warnings}
        onDismissWarnings={syncing.dismissWarnings}
      />
      {blueprint && (
        <>
          <div className="flex h-9 shrink-0 items-center border-b border-hairline px-2">
            <Breadcrumbs boards={blueprint.boards} boardKey={boardKey} onNavigate={openBoard} />
          </div>
          <BoardEditor
            key={boardKey}
            ref={editor}
            lab={lab}
            blueprint={blueprint}
            boardKey={boardKey}
            onOpenBoard={openBoard}
          />
        </>
      )}
      {!blueprint && failure && <Failure className="p-6">{failure}</Failure>}
      {!blueprint && !failure && (
        <Delayed>
          <Waiting />
        </Delayed>
      )}
      {blueprint && isPresenting && (
        <PresentMode blueprint={blueprint} boardKey={boardKey} onClose={() => setPresenting(false)} />
      )}
      {build.target && <BuildDialog target={build.target} onCheckAgain={build.check} onClose={build.close} />}
      {syncing.images.kind === "failed" && (
        <ImagesFailedDialog
          message={syncing.images.message}
          maySync={!!blueprint && !syncing.isSyncing}
          onSyncWithoutImages={syncing.syncWithoutImages}
          onClose={syncing.dismissImages}
        />
      )}
    </div>
  );
}
