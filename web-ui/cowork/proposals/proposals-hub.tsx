import { useState } from "react";
import { DialogFooter } from "../../kit/dialog-footer.js";
import { Modal } from "../../kit/modal.js";
import { rpc } from "../../kit/rpc.js";
import { ChipPreviewLayout } from "../chips/chip-preview-layout.js";
import { ChipRunForm } from "../chips/chip-run-form.js";
import { BuildYourOwnTile, ChipTile } from "../chips/chip-tile.js";
import type { WorkflowProps } from "../workflows.js";
import { type Deliverable, familyLabel, type ProposalFamily, proposalFamilies } from "./proposal-families.js";

type HubProps = Pick<WorkflowProps, "onClose" | "onStarted">;

/** Leads to the documents of a proposal, by their families. */
export function ProposalsHub({ onClose, onStarted }: HubProps) {
  const catalog = rpc.capabilities.catalog.useQuery({ family: "proposals" });
  const [family, showFamily] = useState<ProposalFamily | null>(null);
  const [deliverable, showDeliverable] = useState<Deliverable | null>(null);
  if (family && deliverable) {
    const onBack = () => showDeliverable(null);
    return <ProposalDeliverableRun {...{ family, deliverable, onBack, onClose, onStarted }} />;
  }
  if (family) {
    const onBack = () => showFamily(null);
    return <ProposalDeliverables {...{ family, onBack, onClose }} onSelect={showDeliverable} />;
  }
  return (
    <ProposalFamilies
      families={proposalFamilies(catalog.data?.groups ?? [])}
      isLoading={catalog.isPending}
      onFamily={showFamily}
      onClose={onClose}
      onStarted={onStarted}
    />
  );
}

interface ProposalFamiliesProps extends HubProps {
  families: readonly ProposalFamily[];
  isLoading: boolean;
  onFamily: (family: ProposalFamily) => void;
}

function ProposalFamilies({ families, isLoading, onFamily, onClose, onStarted }: ProposalFamiliesProps) {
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
                description={`${family.deliverables.length} deliverables`}
                onClick={() => onFamily(family)}
              />
            ))}
          </div>
        ) : (
          <p className="text-muted">
            {isLoading ? "Loading chip catalog…" : "The chip catalog is unavailable right now."}
          </p>
        )}
        <BuildYourOwnTile onStarted={onStarted} />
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

interface ProposalDeliverableRunProps extends HubProps {
  family: ProposalFamily;
  deliverable: Deliverable;
  onBack: () => void;
}

function ProposalDeliverableRun(props: ProposalDeliverableRunProps) {
  const { family, deliverable, onBack, onClose, onStarted } = props;
  const { id, label, sampleSummary, inputs, result } = deliverable;
  return (
    <Modal open title={label} size="xl" onClose={onClose} footer={<DialogFooter onBack={onBack} />}>
      <ChipPreviewLayout chipId={id}>
        <div className="flex flex-col gap-4">
          <p className="text-muted">
            {familyLabel(family)} / {label}
          </p>
          <ChipRunForm
            chipId={id}
            family="proposals"
            label={label}
            placeholder={sampleSummary}
            inputs={inputs}
            result={result}
            onStarted={onStarted}
          />
        </div>
      </ChipPreviewLayout>
    </Modal>
  );
}
