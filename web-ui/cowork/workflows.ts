import type { ComponentType } from "react";
import type { IconName } from "../kit/icon.js";
import type { RpcOutputs } from "../kit/rpc.js";
import { dialogOnDemand } from "../shell/on-demand.js";

/** The props of every workflow's dialog. */
export interface WorkflowProps {
  /**
   * What the dialog starts with, such as a site's id or a prompt. Only its caller and the dialog know what it means.
   */
  opened?: string;
  onClose: () => void;
  /**
   * Shows an item that was just started. Call this through `startItem`, which checks whether the user is still here.
   */
  onStarted: (itemId: string) => void;
  /** Opens another workflow instead of this dialog. */
  onOpenWorkflow: OpenWorkflow;
}

export type OpenWorkflow = (key: string, opened?: string) => void;

type Catalog = RpcOutputs["capabilities"]["catalog"];

/** What decides which buttons are shown. A catalog is undefined while it is loading. */
export interface WorkflowOffer {
  hasFeature: (id: string) => boolean;
  marketing: Catalog | undefined;
  proposals: Catalog | undefined;
  department: Catalog | undefined;
  isRirorazReady: boolean;
  /** Whether other people can see the board of one of the projects. */
  hasSharedProject: boolean;
}

export interface Workflow {
  key: string;
  label: string;
  icon: IconName;
  /** Whether the workflow's button is shown. */
  isOffered: (offer: WorkflowOffer) => boolean;
  Dialog: ComponentType<WorkflowProps>;
}

/** All workflows, in the order of their buttons. */
export const workflows: readonly Workflow[] = [
  {
    key: "department",
    label: "Departments",
    icon: "users",
    isOffered: ({ department }) => department?.available === true && hasChips(department),
    Dialog: dialogOnDemand(() =>
      import("./chips/department-chips-dialog.js").then((file) => file.DepartmentChipsDialog),
    ),
  },
  {
    key: "marketing",
    label: "Marketing",
    icon: "megaphone",
    isOffered: ({ hasFeature }) => hasFeature("marketing"),
    Dialog: dialogOnDemand(() => import("./chips/marketing-hub.js").then((file) => file.MarketingHub)),
  },
  {
    key: "proposal",
    label: "Proposals",
    icon: "file",
    // Also offer it if the catalog can't be read, because it may still contain chips.
    isOffered: ({ proposals }) => !proposals?.available || hasChips(proposals),
    Dialog: dialogOnDemand(() => import("./proposals/proposals-hub.js").then((file) => file.ProposalsHub)),
  },
  {
    key: "dna",
    label: "Vediza DAV",
    icon: "palette",
    isOffered: ({ hasFeature }) => hasFeature("dna"),
    Dialog: dialogOnDemand(() =>
      import("./designs/new-dna-design-dialog.js").then((file) => file.NewDesignWorkflow),
    ),
  },
  {
    key: "wpdeploy",
    label: "Deploy to WordPress",
    icon: "swap",
    isOffered: ({ hasFeature, isRirorazReady }) => hasFeature("wpdeploy") && isRirorazReady,
    Dialog: dialogOnDemand(() =>
      import("./sites/wordpress-deploy-dialog.js").then((file) => file.WordpressDeployDialog),
    ),
  },
  {
    key: "site-update",
    label: "Update a Site",
    icon: "refresh",
    isOffered: ({ hasFeature }) => hasFeature("site-update"),
    Dialog: dialogOnDemand(() =>
      import("./sites/site-update-dialog.js").then((file) => file.SiteUpdateWorkflow),
    ),
  },
  {
    key: "studio",
    label: "Studio",
    icon: "sparkles",
    isOffered: ({ hasFeature }) => hasFeature("studio"),
    Dialog: dialogOnDemand(() => import("./designs/studio-dialog.js").then((file) => file.StudioWorkflow)),
  },
  {
    key: "dev-request",
    label: "Ask the developers",
    icon: "wrench",
    isOffered: ({ hasSharedProject }) => hasSharedProject,
    Dialog: dialogOnDemand(() =>
      import("./requests/dev-request-dialog.js").then((file) => file.DevRequestDialog),
    ),
  },
];

function hasChips({ groups }: Catalog): boolean {
  return groups.some(({ skills }) => skills.length > 0);
}
