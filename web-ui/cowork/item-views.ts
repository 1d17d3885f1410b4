import type { ComponentType } from "react";
import type { CoworkItem } from "../shell/cowork/cowork-items.js";
import { dialogOnDemand, onDemand } from "../shell/on-demand.js";
import type { OpenWorkflow } from "./workflows.js";

export interface ItemViewProps {
  /** The current version of the item, not the one from when it was opened. */
  item: CoworkItem;
  onClose: () => void;
  onStarted: (itemId: string) => void;
  onOpenWorkflow: OpenWorkflow;
}

export interface ItemView {
  /** A page fills the middle of the screen. A dialog covers it. */
  kind: "page" | "dialog";
  View: ComponentType<ItemViewProps>;
}

const taskResult: ItemView = {
  kind: "dialog",
  View: dialogOnDemand(() => import("./results/task-result-modal.js").then((file) => file.TaskResultModal)),
};

/** Shows results that were made before chips had cards, and today's conversion audits. */
const contentResult: ItemView = {
  kind: "page",
  View: onDemand(() => import("./content/content-result-view.js").then((file) => file.ContentResultView)),
};

/**
 * The views of items, by type. If an item has a card, its session opens instead, and the view only shows a result from
 * before the session.
 */
export const itemViews: Partial<Record<string, ItemView>> = {
  chat: {
    kind: "page",
    View: onDemand(() => import("./session/archived-chat-view.js").then((file) => file.ArchivedChatView)),
  },
  email: {
    kind: "dialog",
    View: dialogOnDemand(() => import("./results/email-view.js").then((file) => file.EmailView)),
  },
  dna: {
    kind: "dialog",
    View: dialogOnDemand(() =>
      import("./designs/dna-preview-dialog.js").then((file) => file.DnaPreviewDialog),
    ),
  },
  marketing: taskResult,
  "marketing-plan": {
    kind: "dialog",
    View: dialogOnDemand(() =>
      import("./plans/marketing-plan-item.js").then((file) => file.MarketingPlanItem),
    ),
  },
  proposal: taskResult,
  security: taskResult,
  ads: {
    kind: "dialog",
    View: dialogOnDemand(() => import("./ads/ads-item-view.js").then((file) => file.AdsItemView)),
  },
  "ads-plan": contentResult,
  content: contentResult,
  "email-plan": contentResult,
  "marketing-email": contentResult,
  research: contentResult,
  "site-update": {
    kind: "dialog",
    View: dialogOnDemand(() =>
      import("./sites/site-update-dialog.js").then((file) => file.SiteUpdateItemView),
    ),
  },
  "social-plan": contentResult,
  studio: {
    kind: "dialog",
    View: dialogOnDemand(() => import("./designs/studio-asset.js").then((file) => file.StudioItemView)),
  },
  wpdeploy: {
    kind: "dialog",
    View: dialogOnDemand(() =>
      import("./sites/wordpress-deploy-dialog.js").then((file) => file.WordpressDeployDialog),
    ),
  },
  seo: {
    kind: "dialog",
    View: dialogOnDemand(() => import("./redirects/seo-item-view.js").then((file) => file.SeoItemView)),
  },
};
