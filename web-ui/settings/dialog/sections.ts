/*
 * Holds the structure of the settings dialog as data: sections contain tabs, tabs contain bodies,
 * and the key of a body picks its pane. One array feeds the navigation, and a second holds
 * sections that are reached by key alone. A lookup map is built once at load from both arrays and
 * the list of former keys, so that an old key leads to the section that has its settings now. The
 * map must therefore stand after all three in the file. Labels in the navigation's array come from
 * `settingsPaths`, while hints and body titles are written here.
 */
import { settingsPaths } from "../../../common/settings-paths.js";

/** A part of a tab. Its key says which pane in `panes.ts` is shown. */
export interface SettingsBody {
  /**
   * Independent of the key of the tab around it: the tab "identity" shows the body "profile", and
   * the tab "email" shows "mailgun".
   */
  key: BodyKey;
  /**
   * Left out for panes that bring their own headings, such as "machine" and "voxbury", which
   * render `SettingsSection` themselves.
   */
  title?: string;
  hint?: string;
}

/**
 * One tab of a section. The dialog draws the tab bar only if more than one tab is visible, so a
 * section with a single tab, such as "myUsage", shows just its content.
 */
export interface SettingsTab {
  /**
   * Must be unique within its section, because the dialog takes the first tab that matches the
   * picked key. Two sections may use the same key, since picks are remembered per section.
   */
  key: string;
  label: string;
  /**
   * Several bodies put several panes under one tab: "version" holds both "about" and "claudeCli".
   */
  bodies: readonly SettingsBody[];
  /** Whether to show the tab only if the organization can load documents into client brains. */
  needsClientBrains?: boolean;
  /** Whether to show the tab only to admins of the brain. */
  needsAdmin?: boolean;
  /** Lets an element stay at the top while the dialog scrolls. Such a tab can't scroll sideways. */
  sticky?: boolean;
}

/**
 * One page of the dialog. Listed and hidden sections share this shape, so the dialog can show
 * either kind in the same way.
 */
export interface SettingsSectionRecord {
  /**
   * Must be unique across both arrays, because the lookup map and the dialog's picked tabs are
   * keyed by it. It may equal the key of a tab or a body: "myUsage" is all three.
   */
  key: string;
  label: string;
  hint: string;
  /**
   * The order matters beyond the tab bar: if no tab was picked, the dialog opens the first one
   * that the user may see.
   */
  tabs: readonly SettingsTab[];
}

/**
 * The names of all panes. `settingsPanes` is a `Record` over this union, so a name without a pane
 * doesn't compile, and neither does a pane without a name. The compiler doesn't check that a body
 * uses the name, so a new pane also needs an entry in one of the arrays below, or no section shows
 * it.
 */
export type BodyKey =
  | "gettingStarted"
  | "projects"
  | "profile"
  | "theme"
  | "machine"
  | "trustedFolders"
  | "editor"
  | "myFeatures"
  | "myUsage"
  | "cardDefaults"
  | "templates"
  | "voxbury"
  | "models"
  | "integrations"
  | "timeTracking"
  | "cloudflare"
  | "clientReview"
  | "studio"
  | "mailgun"
  | "rirorazServer"
  | "sites"
  | "brainProjects"
  | "clientBrains"
  | "brainLog"
  | "orgBrand"
  | "brands"
  | "showcase"
  | "dnaGit"
  | "docs"
  | "about"
  | "claudeCli"
  | "changelog";

/** The navigation shows the sections in this order. */
export const settingsSections: readonly SettingsSectionRecord[] = [
  {
    key: "you",
    label: settingsPaths.you.label,
    hint: "Your name, how the app looks and behaves on this machine, and what you have switched on for yourself.",
    tabs: [
      {
        key: "identity",
        label: settingsPaths.you.tabs.identity,
        bodies: [{ key: "profile", title: "Identity", hint: "Your name and photo, from Quellan." }],
      },
      {
        key: "appearance",
        label: settingsPaths.you.tabs.appearance,
        bodies: [
          {
            key: "theme",
            title: "Appearance",
            hint: "Palette and interface scale. This machine only.",
          },
        ],
      },
      {
        key: "machine",
        label: settingsPaths.you.tabs.machine,
        bodies: [
          { key: "machine" },
          {
            key: "trustedFolders",
            title: "Trusted folders",
            hint: "Folders whose own programs (git hooks, Claude settings) you allowed on this machine. Removing one makes it read-only again.",
          },
        ],
      },
      {
        key: "editor",
        label: settingsPaths.you.tabs.editor,
        bodies: [{ key: "editor", title: "Editor", hint: "How the Focus code editor behaves for you." }],
      },
      {
        key: "features",
        label: settingsPaths.you.tabs.features,
        bodies: [
          {
            key: "myFeatures",
            title: "Features",
            hint: "Screens that you can hide for yourself. Others still have them. What your organization has switched off stays off.",
          },
        ],
      },
    ],
  },
  {
    key: "myUsage",
    label: settingsPaths.myUsage.label,
    hint: "What your own sessions have used. Only you see this page; your organization's admins see everyone's in the analytics view.",
    tabs: [{ key: "myUsage", label: settingsPaths.myUsage.tabs.myUsage, bodies: [{ key: "myUsage" }] }],
  },
  {
    key: "work",
    label: settingsPaths.work.label,
    hint: "What a new card starts as, and the prompts you start from.",
    tabs: [
      {
        key: "cardDefaults",
        label: settingsPaths.work.tabs.cardDefaults,
        bodies: [{ key: "cardDefaults" }],
      },
      { key: "templates", label: settingsPaths.work.tabs.templates, bodies: [{ key: "templates" }] },
    ],
  },
  {
    key: "connections",
    label: settingsPaths.connections.label,
    hint: "The services that Plenara uses, with their addresses and keys.",
    tabs: [
      { key: "voxbury", label: settingsPaths.connections.tabs.voxbury, bodies: [{ key: "voxbury" }] },
      { key: "models", label: settingsPaths.connections.tabs.models, bodies: [{ key: "models" }] },
      {
        key: "integrations",
        label: settingsPaths.connections.tabs.integrations,
        bodies: [
          { key: "integrations" },
          { key: "timeTracking", title: "Time tracking", hint: "Where logged time is written." },
        ],
      },
      {
        key: "cloudflare",
        label: settingsPaths.connections.tabs.cloudflare,
        bodies: [{ key: "cloudflare" }, { key: "clientReview" }],
      },
      { key: "studio", label: settingsPaths.connections.tabs.studio, bodies: [{ key: "studio" }] },
      { key: "email", label: settingsPaths.connections.tabs.email, bodies: [{ key: "mailgun" }] },
      {
        key: "sites",
        label: settingsPaths.connections.tabs.sites,
        bodies: [
          {
            key: "rirorazServer",
            title: "riroraz",
            hint: "The connector that reaches the sites below.",
          },
          {
            key: "sites",
            title: "WordPress sites",
            hint: "Installs the riroraz connector can reach from this machine.",
          },
        ],
      },
    ],
  },
  {
    key: "brain",
    label: settingsPaths.brain.label,
    hint: "Which client brain each project belongs to, how client brains are filled, and what is in the brain.",
    tabs: [
      {
        key: "brainProjects",
        label: settingsPaths.brain.tabs.brainProjects,
        bodies: [{ key: "brainProjects" }],
      },
      {
        key: "clientBrains",
        label: settingsPaths.brain.tabs.clientBrains,
        needsClientBrains: true,
        sticky: true,
        bodies: [{ key: "clientBrains" }],
      },
      {
        key: "brainLog",
        label: settingsPaths.brain.tabs.brainLog,
        needsAdmin: true,
        sticky: true,
        bodies: [{ key: "brainLog" }],
      },
    ],
  },
  {
    key: "brand",
    label: settingsPaths.brand.label,
    hint: "Your own identity, your clients', and where finished design work is published.",
    tabs: [
      { key: "orgBrand", label: settingsPaths.brand.tabs.orgBrand, bodies: [{ key: "orgBrand" }] },
      { key: "brands", label: settingsPaths.brand.tabs.brands, bodies: [{ key: "brands" }] },
      {
        key: "showcase",
        label: settingsPaths.brand.tabs.showcase,
        bodies: [
          {
            key: "showcase",
            title: "Showcase",
            hint: "Which published designs are public, and the address they serve from.",
          },
          { key: "dnaGit" },
        ],
      },
    ],
  },
  {
    key: "knowledge",
    label: settingsPaths.knowledge.label,
    hint: "What a session can read while it works. Shared with the whole team.",
    tabs: [
      {
        key: "docs",
        label: settingsPaths.knowledge.tabs.docs,
        bodies: [
          {
            key: "docs",
            title: "Documentation",
            hint: "Documentation of libraries, kept in your team's cloud. It is fetched when Claude first asks for a library.",
          },
        ],
      },
    ],
  },
  {
    key: "about",
    label: settingsPaths.about.label,
    hint: "Which version you are on, what changed in it, and whether the CLI behind it is current.",
    tabs: [
      {
        key: "version",
        label: settingsPaths.about.tabs.version,
        bodies: [
          { key: "about" },
          {
            key: "claudeCli",
            title: "Claude Code",
            hint: "Update checks for the CLI that sessions run on.",
          },
        ],
      },
      {
        key: "changelog",
        label: settingsPaths.about.tabs.changelog,
        bodies: [
          { key: "changelog", title: "Changelog", hint: "Every release up to the one you are running." },
        ],
      },
    ],
  },
];

/** These sections aren't in the navigation. They are only opened by their key. */
export const hiddenSettingsSections: readonly SettingsSectionRecord[] = [
  {
    key: "gettingStarted",
    label: "Getting started",
    hint: "",
    tabs: [{ key: "gettingStarted", label: "Getting started", bodies: [{ key: "gettingStarted" }] }],
  },
  {
    key: "projects",
    label: "Projects",
    hint: "",
    tabs: [{ key: "projects", label: "Projects", sticky: true, bodies: [{ key: "projects" }] }],
  },
];

/** Former keys that callers and older links still use, by the section that has their settings now. */
const movedSettings: Record<string, readonly string[]> = {
  you: ["profile", "general", "theme", "myFeatures", "editor"],
  work: ["cardDefaults", "templates"],
  connections: ["cloud", "models", "integrations", "teamwork", "timeTracking", "sites"],
  brain: ["brainProjects", "clientBrains", "brainLog"],
  brand: ["orgBrand", "brands", "showcase"],
  knowledge: ["docs"],
  about: ["claudeCli"],
};

/**
 * Maps each accepted key to the key of a section. Section keys come first and map to themselves.
 * Then the lists of former keys are turned round into pairs, so "theme" under `you` becomes
 * ["theme", "you"]. A `Map` keeps the last pair for a repeated key, so a former key must not equal
 * the key of a section: listing "projects" under `brain` would lead "projects" away from its own
 * hidden section.
 */
export const legacySettingsTabs: ReadonlyMap<string, string> = new Map([
  ...[...settingsSections, ...hiddenSettingsSections].map(({ key }) => [key, key] as const),
  ...Object.entries(movedSettings).flatMap(([section, keys]) => keys.map((key) => [key, section] as const)),
]);

/** Returns the key of the section for any current or former key. Defaults to "you". */
export function settingsSectionForKey(key: string | undefined): string {
  // For example, "cloud" gives "connections" and "projects" gives "projects", which is a hidden
  // section, so a caller that needs the record must search both arrays. Keys of tabs aren't known
  // as such: "version" gives "you" by the fallback, although its tab lies in "about".
  return legacySettingsTabs.get(key ?? "") ?? "you";
}
