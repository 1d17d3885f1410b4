/*
 * Switches between four screens: the families of proposal documents, the deliverables of one
 * family, the dialog that runs one deliverable, and an intake. ProposalsHub holds the three pieces
 * of state that decide between them and tests them from the deepest screen up. The screens below
 * it keep no state of their own and report clicks through callbacks. Going back clears only the
 * state of the screen being left, so the user lands one level higher, while onClose leaves the hub
 * from each screen.
 */
import { useState } from "react";
import { counted } from "../../kit/counted.js";
import { DialogFooter } from "../../kit/dialog-footer.js";
import { Modal } from "../../kit/modal.js";
import { rpc } from "../../kit/rpc.js";
import { chipScreens } from "../chip-screens.js";
import { ChipRunDialog } from "../chips/chip-run-dialog.js";
import { BuildYourOwnTile, ChipTile } from "../chips/chip-tile.js";
import { unavailableText } from "../chips/marketing-chips-dialog.js";
import type { WorkflowProps } from "../workflows.js";
import { type Deliverable, familyLabel, type ProposalFamily, proposalFamilies } from "./proposal-families.js";

/**
 * The lookup may give nothing. The hub therefore tests Intake together with isIntake, and without
 * a screen it goes on showing the families.
 */
const Intake = chipScreens["proposal-wizard"];

type HubProps = Pick<WorkflowProps, "onClose" | "onStarted">;

/** Lists the documents for a proposal by family, and opens the one that the user chooses. */
export function ProposalsHub({ onClose, onStarted }: HubProps) {
  const catalog = rpc.capabilities.catalog.useQuery({ family: "proposals" });
  // Holds the chosen family itself, not its id. If the catalog loads again, an open list of
  // deliverables keeps its content until the user goes back and chooses anew.
  const [family, showFamily] = useState<ProposalFamily | null>(null);
  const [deliverable, showDeliverable] = useState<Deliverable | null>(null);
  const [isIntake, showIntake] = useState(false);
  if (isIntake && Intake) {
    return <Intake onBack={() => showIntake(false)} onClose={onClose} onStarted={onStarted} />;
  }
  // Must come before the test for the family alone, because the family stays set while a
  // deliverable is open. Back clears just the deliverable, which leads to the list of that family.
  if (family && deliverable) {
    const onBack = () => showDeliverable(null);
    return (
      <ChipRunDialog
        family="proposals"
        skill={deliverable}
        intro={
          <p className="text-muted">
            {familyLabel(family)} / {deliverable.label}
          </p>
        }
        onBack={onBack}
        onClose={onClose}
        onStarted={onStarted}
      />
    );
  }
  if (family) {
    const onBack = () => showFamily(null);
    return (
      <ProposalDeliverables family={family} onBack={onBack} onClose={onClose} onSelect={showDeliverable} />
    );
  }
  // Until the catalog has loaded, its data is undefined: the groups default to an empty list, and
  // hasCloud counts as true because undefined !== false. The intake tile, which needs hasCloud to
  // be false, thus doesn't flash up during loading.
  return (
    <ProposalFamilies
      families={proposalFamilies(catalog.data?.groups ?? [])}
      isLoading={catalog.isPending}
      hasCloud={catalog.data?.hasCloud !== false}
      failure={catalog.data?.failure}
      onIntake={() => showIntake(true)}
      onFamily={showFamily}
      onClose={onClose}
      onStarted={onStarted}
    />
  );
}

interface ProposalFamiliesProps extends HubProps {
  families: readonly ProposalFamily[];
  isLoading: boolean;
  hasCloud: boolean;
  /**
   * Undefined as long as the catalog has no data.
   */
  failure: string | null | undefined;
  onIntake: () => void;
  onFamily: (family: ProposalFamily) => void;
}

function ProposalFamilies(props: ProposalFamiliesProps) {
  const { families, isLoading, hasCloud, failure, onIntake, onFamily, onClose, onStarted } = props;
  // Shown in place of the tiles once loading has ended without families. A missing cloud takes
  // precedence over the failure that the catalog reports.
  const missing = hasCloud ? unavailableText(failure) : "These documents come with a team cloud.";
  return (
    <Modal open title="Proposals" size="lg" onClose={onClose} footer={<DialogFooter onCancel={onClose} />}>
      <div className="flex flex-col gap-4">
        <p className="text-muted">
          Build client-ready proposals and scoping docs with the Project Architect.
        </p>
        {families.length > 0 ? (
          <div className="grid gap-3 sm:grid-cols-2">
            {families.map((family) => (
              <ChipTile
                key={family.id}
                label={familyLabel(family)}
                description={counted(family.deliverables.length, "deliverable")}
                onClick={() => onFamily(family)}
              />
            ))}
          </div>
        ) : (
          <p className="text-muted">{isLoading ? "Loading chip catalog…" : missing}</p>
        )}
        {!hasCloud && (
          <ChipTile
            label="Proposal intake"
            description="What a client needs, as a page that they can approve."
            onClick={onIntake}
          />
        )}
        <BuildYourOwnTile hasCloud={hasCloud} onStarted={onStarted} />
      </div>
    </Modal>
  );
}

interface ProposalDeliverablesProps {
  family: ProposalFamily;
  onSelect: (deliverable: Deliverable) => void;
  onBack: () => void;
  onClose: () => void;
}

function ProposalDeliverables({ family, onSelect, onBack, onClose }: ProposalDeliverablesProps) {
  const footer = <DialogFooter onBack={onBack} />;
  return (
    <Modal open title={familyLabel(family)} size="lg" onClose={onClose} footer={footer}>
      <div className="grid gap-3 sm:grid-cols-2">
        {family.deliverables.map((deliverable) => (
          <ChipTile
            key={deliverable.id}
            label={deliverable.label}
            description={deliverable.description}
            onClick={() => onSelect(deliverable)}
          />
        ))}
      </div>
    </Modal>
  );
}
