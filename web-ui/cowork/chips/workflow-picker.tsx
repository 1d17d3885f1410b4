import { Button } from "../../kit/button.js";
import { classNames } from "../../kit/class-names.js";
import { isFeatureEnabled } from "../../kit/feature-enabled.js";
import { Icon } from "../../kit/icon.js";
import { cloudRead, rpc } from "../../kit/rpc.js";
import { useIsRirorazReady } from "../../shell/riroraz-ready.js";
import { type WorkflowOffer, workflows } from "../workflows.js";

export interface WorkflowPickerProps {
  onPick: (key: string) => void;
  className?: string;
}

const FRESH = { ...cloudRead, staleTime: 60_000, retry: false };

/** A button for each workflow that the organization offers. */
export function WorkflowPicker({ onPick, className }: WorkflowPickerProps) {
  const offer = useWorkflowOffer();
  const offered = workflows.filter(({ isOffered }) => isOffered(offer));
  return (
    <div className={classNames("gap-2", className)}>
      {offered.map(({ key, label, icon }) => (
        <Button key={key} type="button" className="min-w-0" onClick={() => onPick(key)}>
          <Icon name={icon} />
          <span className="truncate">{label}</span>
        </Button>
      ))}
    </div>
  );
}

function useWorkflowOffer(): WorkflowOffer {
  const features = rpc.capabilities.features.useQuery(undefined, FRESH).data?.features;
  const marketing = rpc.capabilities.catalog.useQuery({ family: "marketing" }, FRESH).data;
  const proposals = rpc.capabilities.catalog.useQuery({ family: "proposals" }, FRESH).data;
  const department = rpc.capabilities.catalog.useQuery({ family: "department" }, FRESH).data;
  const isRirorazReady = useIsRirorazReady();
  const projects = rpc.project.list.useQuery().data ?? [];
  return {
    hasFeature: (id) => isFeatureEnabled(features, id),
    marketing,
    proposals,
    department,
    isRirorazReady,
    hasSharedProject: projects.some(({ cloudSynced }) => cloudSynced),
  };
}
