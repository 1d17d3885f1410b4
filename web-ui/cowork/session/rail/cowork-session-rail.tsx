import { Button } from "../../../kit/button.js";
import { Icon } from "../../../kit/icon.js";
import type { CoworkItem } from "../../../shell/cowork/cowork-items.js";
import { BuildYourOwnPanel } from "../../results/build-your-own-panel.js";
import { RunResultDelivery } from "../../results/run-result-delivery.js";
import { SideRail } from "../../side-rail.js";
import type { CoworkSession } from "../use-cowork-session.js";
import { DesignPreviewButton, showDesignPreview } from "./design-preview-button.js";
import { ItemTitleEditor } from "./item-title-editor.js";
import { ProjectSelect } from "./project-select.js";
import { SessionControls } from "./session-controls.js";
import { SessionFiles } from "./session-files.js";
import { SessionLinks } from "./session-links.js";
import { SessionStatusChecklist } from "./session-status-checklist.js";

/** The types of items whose agent makes pages. The user can preview and publish them from here. */
const PREVIEWED: ReadonlySet<string> = new Set(["dna", "site-update"]);

interface CoworkSessionRailProps {
  item: CoworkItem;
  session: CoworkSession;
  /** Opens the item's result. Undefined if the files are the only result. */
  onResult: (() => void) | undefined;
}

/** Shows everything that belongs to a session except its conversation. */
export function CoworkSessionRail({ item, session, onResult }: CoworkSessionRailProps) {
  const { card, status, reader } = session;
  // This one flag shows the preview button and also hands `onPreview` to the session controls,
  // which then describe Finish differently and offer publishing before the card is completed. It
  // tests `item.type`, whereas the other conditions here test `item.kind`.
  const hasPreview = PREVIEWED.has(item.type);
  const isBuilder = item.kind === "chip-builder";
  const { files = [], fileCount = 0, filesFailure = null, todos } = status ?? {};
  return (
    <SideRail
      side="right"
      storageKey="voxbury:coworkSessionRail"
      title="Session"
      icon={<Icon name="layers" />}
      expandedWidth="20rem"
    >
      <div className="flex flex-col gap-5">
        <ItemTitleEditor item={item} />
        <SessionControls
          session={session}
          itemType={item.type}
          onPreview={hasPreview ? () => showDesignPreview(item) : undefined}
        >
          {hasPreview && <DesignPreviewButton item={item} />}
          {onResult && (
            <Button type="button" size="sm" onClick={onResult}>
              <Icon name="file" className="size-3.5" />
              Result
            </Button>
          )}
        </SessionControls>
        {isBuilder && <BuildYourOwnPanel itemId={item.id} agentState={status?.status} />}
        <ProjectSelect item={item} />
        {status && todos && todos.length > 0 && (
          <SessionStatusChecklist todos={todos} status={status.status} />
        )}
        {item.kind === "chip-run" && item.input.result && (
          <RunResultDelivery item={item} files={status && !filesFailure ? files : undefined} />
        )}
        <SessionFiles
          card={card}
          itemId={item.id}
          files={files}
          fileCount={fileCount}
          failure={filesFailure}
          isChipRun={isBuilder || item.kind === "chip-run"}
        />
        <SessionLinks reader={reader} />
      </div>
    </SideRail>
  );
}
