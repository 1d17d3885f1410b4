import type { ComponentType } from "react";
import type { RpcOutputs } from "../../kit/rpc.js";
import { onDemand } from "../../shell/on-demand.js";
import type { Accent } from "../dialog/settings-section.js";
import { useHasBrainSync } from "./cloud/brain-status.js";
import { useHasSkerrow } from "./skerrow/removal.js";

/** As `project.list` and `project.get` give it. */
export type ProjectRecord = RpcOutputs["project"]["list"][number];

export interface ProjectGroupProps {
  project: ProjectRecord;
}

export interface ProjectGroup {
  key: string;
  tab: "Sync" | "Build" | "Context" | "Secrets";
  label: string;
  accent: Accent;
  /** Always, unless told otherwise. */
  shownWhen?: (project: ProjectRecord) => boolean;
  /** A hook, for what only the server knows: the heading comes and goes with the settings below it. */
  useIsShown?: (project: ProjectRecord) => boolean;
  /** Draws the group's settings without its heading. Fetched when it is shown for the first time. */
  Body: ComponentType<ProjectGroupProps>;
}

type GroupFile = () => Promise<{ default: ComponentType<ProjectGroupProps> }>;

const bodyOf = (load: GroupFile) => onDemand(() => load().then((file) => file.default), null);

/** What can be set for one project: one line per group, in the order of the panel. */
export const projectGroups = [
  {
    key: "voxbury",
    tab: "Sync",
    label: "Voxbury",
    accent: "indigo",
    Body: bodyOf(() => import("./cloud/project-cloud.js")),
  },
  {
    key: "brainSync",
    tab: "Sync",
    label: "Brain sync",
    accent: "blue",
    useIsShown: useHasBrainSync,
    Body: bodyOf(() => import("./cloud/brain-files-sync.js")),
  },
  {
    key: "memorySync",
    tab: "Sync",
    label: "Memory sync",
    accent: "green",
    shownWhen: ({ cloudSynced }) => cloudSynced === true,
    Body: bodyOf(() => import("./memory-sync.js")),
  },
  {
    key: "removeSkerrow",
    tab: "Sync",
    label: "Remove Skerrow",
    accent: "red",
    useIsShown: useHasSkerrow,
    Body: bodyOf(() => import("./skerrow/remove-skerrow-flow.js")),
  },
  {
    key: "completion",
    tab: "Build",
    label: "Completing a card",
    accent: "green",
    Body: bodyOf(() => import("./push-on-complete.js")),
  },
  {
    key: "awsEmulator",
    tab: "Build",
    label: "AWS emulator",
    accent: "amber",
    Body: bodyOf(() => import("./aws-emulator.js")),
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
