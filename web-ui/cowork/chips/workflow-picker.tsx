/*
 * Renders the buttons that start a workflow. useWorkflowOffer gathers features, catalogs and
 * projects from several queries into one offer, and each workflow's own `isOffered` judges it. The
 * picker reports the chosen key and leaves opening it to the parent.
 */
import { appearLate } from "../../kit/appear-late.js";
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

/**
 * Data counts as fresh for a minute, so reopening the picker within that time doesn't load it
 * again. Without retries, a failed query settles at once instead of delaying `isKnown`.
 */
const FRESH = { ...cloudRead, staleTime: 60_000, retry: false };

/** A button for each workflow that the organization offers. */
export function WorkflowPicker({ onPick, className }: WorkflowPickerProps) {
  const { isKnown, ...offer } = useWorkflowOffer();
  const offered = workflows.filter(({ isOffered }) => isOffered(offer));
  // Buttons are rendered before everything is known, but with the `appearLate` class until then.
  return (
    <div className={classNames("gap-2", className, !isKnown && appearLate)}>
      {offered.map(({ key, label, icon }) => (
        <Button key={key} type="button" className="min-w-0" onClick={() => onPick(key)}>
          <Icon name={icon} />
          <span className="truncate">{label}</span>
        </Button>
      ))}
    </div>
  );
}

/**
 * Returns what decides which workflows are offered. `isKnown` is true once everything is loaded that can add or remove
 * a button.
 */
function useWorkflowOffer(): WorkflowOffer & { isKnown: boolean } {
  const features = rpc.capabilities.features.useQuery(undefined, FRESH);
  const marketing = rpc.capabilities.catalog.useQuery({ family: "marketing" }, FRESH);
  const proposals = rpc.capabilities.catalog.useQuery({ family: "proposals" }, FRESH);
  const department = rpc.capabilities.catalog.useQuery({ family: "department" }, FRESH);
  const isRirorazReady = useIsRirorazReady();
  const projects = rpc.project.list.useQuery();
  // A failed query counts as known, because only "pending" holds this back. Its data is then
  // undefined, and `isOffered` has to cope with that, as it does while loading.
  return {
    isKnown: [features, proposals, department, projects].every(({ status }) => status !== "pending"),
    hasFeature: (id) => isFeatureEnabled(features.data?.features, id),
    marketing: marketing.data,
    proposals: proposals.data,
    department: department.data,
    isRirorazReady,
    hasSharedProject: projects.data?.some(({ cloudSynced }) => cloudSynced) ?? false,
  };
}
