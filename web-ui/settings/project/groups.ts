import type { ComponentType } from "react";
import type { RpcOutputs } from "../../kit/rpc.js";
import { onDemand } from "../../shell/on-demand.js";
import { useHasBrainSync } from "./cloud/brain-status.js";
import { useHasSkerrow } from "./skerrow/removal.js";

/** A project as `project.list` and `project.get` return it. */
export type ProjectRecord = RpcOutputs["project"]["list"][number];

export interface ProjectGroupProps {
  project: ProjectRecord;
}

export interface ProjectGroup {
  key: string;
  tab: "Sync" | "Build" | "Context" | "Secrets";
  label: string;
  /** Whether to show the group for this project. Defaults to yes. */
  shownWhen?: (project: ProjectRecord) => boolean;
  /**
   * A hook for conditions that only the server knows. If it returns false, the group is hidden together with its
   * heading.
   */
  useIsShown?: (project: ProjectRecord) => boolean;
  /** Shows the group's settings without its heading. Loaded when it is first shown. */
  Body: ComponentType<ProjectGroupProps>;
}

type GroupFile = () => Promise<{ default: ComponentType<ProjectGroupProps> }>;

const bodyOf = (load: GroupFile) => onDemand(() => load().then((file) => file.default), null);

/** All groups of a project's settings, in the order in which they are shown. */
export const projectGroups = [
  {
    key: "voxbury",
    tab: "Sync",
    label: "Voxbury",
    Body: bodyOf(() => import("./cloud/project-cloud.js")),
  },
  {
    key: "brainSync",
    tab: "Sync",
    label: "Brain sync",
    useIsShown: useHasBrainSync,
    Body: bodyOf(() => import("./cloud/brain-files-sync.js")),
  },
  {
    key: "memorySync",
    tab: "Sync",
    label: "Memory sync",
    shownWhen: ({ cloudSynced }) => cloudSynced === true,
    Body: bodyOf(() => import("./memory-sync.js")),
  },
  {
    key: "removeSkerrow",
    tab: "Sync",
    label: "Remove Skerrow",
    useIsShown: useHasSkerrow,
    Body: bodyOf(() => import("./skerrow/remove-skerrow-flow.js")),
  },
  {
    key: "completion",
    tab: "Build",
    label: "Completing a card",
    Body: bodyOf(() => import("./push-on-complete.js")),
  },
  {
    key: "awsEmulator",
    tab: "Build",
    label: "AWS emulator",
    Body: bodyOf(() => import("./aws-emulator.js")),
  },
  {
    key: "claudeBaseDir",
    tab: "Build",
    label: "Claude base dir",
    Body: bodyOf(() => import("./claude-base-dir.js")),
  },
  {
    key: "e2eDefaults",
    tab: "Build",
    label: "E2E Test defaults",
    Body: bodyOf(() => import("./e2e-defaults.js")),
  },
  {
    key: "devtoolsUrl",
    tab: "Build",
    label: "Chrome DevTools URL",
    Body: bodyOf(() => import("./devtools-url.js")),
  },
  {
    key: "docKeywords",
    tab: "Context",
    label: "Documentation keywords",
    Body: bodyOf(() => import("./doc-keywords.js")),
  },
  {
    key: "clientDomains",
    tab: "Context",
    label: "Client email domains",
    Body: bodyOf(() => import("./client-domains.js")),
  },
  {
    key: "reviewPassword",
    tab: "Secrets",
    label: "Review password",
    Body: bodyOf(() => import("./secrets/review-password.js")),
  },
  {
    key: "ssh",
    tab: "Secrets",
    label: "SSH access (local only)",
    Body: bodyOf(() => import("./secrets/ssh-targets.js")),
  },
  {
    key: "testAccounts",
    tab: "Secrets",
    label: "Test accounts (local only)",
    Body: bodyOf(() => import("./secrets/test-accounts.js")),
  },
  {
    key: "doppler",
    tab: "Secrets",
    label: "Doppler env (local-only token)",
    Body: bodyOf(() => import("./secrets/doppler.js")),
  },
] as const satisfies readonly ProjectGroup[];

export type ProjectGroupKey = (typeof projectGroups)[number]["key"];
