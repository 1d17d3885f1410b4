/*
 * Draws the bar above an open blueprint, along with the save and rendering notes that can be shown
 * beside its buttons. The blueprint's record arrives as a prop and may still be loading, while the
 * saving state is read from the open blueprint itself. Choosing a write mode sends a request to
 * the server through changeLab. The bar keeps no state of its own, so the check mark follows the
 * record it is given.
 */
import type { ReactNode } from "react";
import type { Blueprint, WriteMode } from "../../../common/records/blueprint.js";
import { Button } from "../../kit/button.js";
import { classNames } from "../../kit/class-names.js";
import { DropdownMenu } from "../../kit/dropdown-menu.js";
import { Spinner } from "../../kit/loading.js";
import { server } from "../../kit/rpc.js";
import { useKeptState } from "../../shell/kept-state.js";
import { changeLab } from "../model/change-lab.js";
import type { OpenBlueprint } from "../model/open-blueprint.js";
import { BlueprintName } from "./blueprint-name.js";
import { LinkedFolder } from "./linked-folder.js";
import { StackButton } from "./stack-button.js";

interface BlueprintBarProps {
  lab: OpenBlueprint;
  /** Undefined while it is loading. */
  blueprint: Blueprint | undefined;
  onBack: () => void;
  /** The buttons for the whole Lab. */
  children: ReactNode;
}

/**
 * While the record is loading, the way back, the name and the passed buttons are there already.
 * The linked folder, the write mode and the stack wait, because they need fields of the record.
 */
export function BlueprintBar({ lab, blueprint, onBack, children }: BlueprintBarProps) {
  return (
    // If both parts don't fit in one row, the second one moves below as a whole.
    <header className="flex shrink-0 flex-wrap items-center gap-x-6 gap-y-1.5 border-b border-hairline bg-surface-1 px-2 py-1.5">
      <div className="flex min-w-0 flex-1 basis-80 items-center gap-1">
        <Button
          type="button"
          variant="ghost"
          size="sm"
          title="Back to the blueprint list"
          data-way-back
          onClick={onBack}
        >
          ← Lab
        </Button>
        <BlueprintName lab={lab} name={blueprint?.name} />
        {blueprint && (
          <>
            <span aria-hidden="true" className="mx-1 h-4 w-px shrink-0 bg-hairline-strong" />
            <LinkedFolder lab={lab} folder={blueprint.linkedDir} />
          </>
        )}
      </div>
      <div className="ml-auto flex flex-wrap items-center justify-end gap-1">
        {blueprint && (
          <>
            <WriteModeMenu lab={lab} mode={blueprint.writeMode} />
            <StackButton lab={lab} stack={blueprint.stack} />
          </>
        )}
        {children}
      </div>
    </header>
  );
}

/**
 * Shows whether the edits are saved. Takes up space even while it is empty, so that the buttons next to it don't move.
 */
export function SaveIndicator({ lab }: { lab: OpenBlueprint }) {
  const indicator = useKeptState(lab, (state) => state.indicator);
  // A refusal is appended to the indicator and changes its colour. The text is cut off at the
  // maximum width, so the title repeats the refusal in full.
  const refusal = useKeptState(lab, (state) => state.refusal);
  return (
    <span
      role="status"
      title={refusal ?? undefined}
      className={classNames(
        "max-w-72 min-w-14 truncate px-1 text-center text-label",
        refusal ? "text-blocked" : "text-muted",
      )}
    >
      {refusal ? `${indicator}: ${refusal}` : indicator}
    </span>
  );
}

/**
 * The record type demands a text for every write mode. The menu lists its items by hand, though,
 * so a new mode has to be added there too.
 */
const WRITE_MODES: Record<WriteMode, string> = {
  propose: "Sessions may propose changes",
  direct: "Sessions may edit directly",
};

function WriteModeMenu({ lab, mode }: { lab: OpenBlueprint; mode: WriteMode }) {
  // Marks the current mode: with "direct", the items read "Sessions may propose changes" and "✓
  // Sessions may edit directly".
  const item = (writeMode: WriteMode) => ({
    label: `${writeMode === mode ? "✓ " : ""}${WRITE_MODES[writeMode]}`,
    onSelect: () => {
      // Choosing the current mode again sends no request.
      if (writeMode === mode) return;
      // The request is wrapped in a function, so it isn't sent until changeLab calls it. The menu
      // doesn't wait for the result.
      void changeLab(lab, () => server.blueprint.setWriteMode.mutate({ blueprintId: lab.id, writeMode }));
    },
  });
  return (
    <span data-help="lab#share">
      <DropdownMenu
        trigger={`Sessions: ${mode} ▾`}
        triggerVariant="ghost"
        align="right"
        items={[item("propose"), item("direct")]}
      />
    </span>
  );
}

/** Shows how many pictures are finished. */
export function RenderingNote({ done, total }: { done: number; total: number }) {
  // Shows the number of finished pictures, unlike the sync button, which counts the one in
  // progress: 2 of 5 done reads "Rendering board 2 of 5…". Before the first one is finished there
  // is no count, so that it doesn't say board 0.
  return (
    <span role="status" className="flex items-center gap-1.5 px-1 text-label text-muted">
      <Spinner />
      {done > 0 ? `Rendering board ${done} of ${total}…` : "Rendering…"}
    </span>
  );
}
