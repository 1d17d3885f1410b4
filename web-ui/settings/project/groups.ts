import type { ComponentType } from "react";
import type { RpcOutputs } from "../../kit/rpc.js";
import { onDemand } from "../../shell/on-demand.js";
import type { Accent } from "../dialog/settings-section.js";

/** As `project.list` and `project.get` give it. */
export type ProjectRecord = RpcOutputs["project"]["list"][number];

export interface ProjectGroupProps {
  project: ProjectRecord;
}

export interface ProjectGroup {
  key: string;
  tab: "Build" | "Context" | "Secrets";
  label: string;
  accent: Accent;
  /** Always, unless told otherwise. */
  shownWhen?: (project: ProjectRecord) => boolean;
  /** Draws the group's settings without its heading. Fetched when it is shown for the first time. */
  Body: ComponentType<ProjectGroupProps>;
}

type GroupFile = () => Promise<{ default: ComponentType<ProjectGroupProps> }>;

const bodyOf = (load: GroupFile) => onDemand(() => load().then((file) => file.default), null);

/** What can be set for one project: one line per group, in the order of the panel. */
export const projectGroups = [
  {
    key: "completion",
    tab: "Build",
    label: "Completing a card",
    accent: "green",
    Body: bodyOf(() => import("./push-on-complete.js")),
  },
  {
    key: "claudeBaseDir",
    tab: "Build",
    label: "Claude base dir",
    accent: "indigo",
    Body: bodyOf(() => import("./claude-base-dir.js")),
  },
  {
    key: "e2eDefaults",
    tab: "Build",
    label: "E2E Test defaults",
    accent: "blue",
    Body: bodyOf(() => import("./e2e-defaults.js")),
  },
  {
    key: "devtoolsUrl",
    tab: "Build",
    label: "Chrome DevTools URL",
    accent: "purple",
    Body: bodyOf(() => import("./devtools-url.js")),
  },
  {
    key: "docKeywords",
    tab: "Context",
    label: "Documentation keywords",
    accent: "indigo",
    Body: bodyOf(() => import("./doc-keywords.js")),
  },
  {
    key: "clientDomains",
    tab: "Context",
    label: "Client email domains",
    accent: "blue",
    Body: bodyOf(() => import("./client-domains.js")),
  },
  {
    key: "reviewPassword",
    tab: "Secrets",
    label: "Review password",
    accent: "purple",
    Body: bodyOf(() => import("./secrets/review-password.js")),
  },
  {
    key: "ssh",
    tab: "Secrets",
    label: "SSH access (local only)",
    accent: "amber",
    Body: bodyOf(() => import("./secrets/ssh-targets.js")),
  },
  {
    key: "testAccounts",
    tab: "Secrets",
    label: "Test accounts (local only)",
    accent: "green",
    Body: bodyOf(() => import("./secrets/test-accounts.js")),
  },
  {
    key: "doppler",
    tab: "Secrets",
    label: "Doppler env (local-only token)",
    accent: "blue",
    Body: bodyOf(() => import("./secrets/doppler.js")),
  },
] as const satisfies readonly ProjectGroup[];

export type ProjectGroupKey = (typeof projectGroups)[number]["key"];
