/** One block of a tab. Its key says which pane draws it: see panes.ts. */
export interface SettingsBody {
  key: BodyKey;
  title?: string;
  hint?: string;
}

export interface SettingsTab {
  key: string;
  label: string;
  bodies: readonly SettingsBody[];
  /** Only while client brains are filled from documents. */
  needsClientBrains?: boolean;
  /** Only for those who look after the brain. */
  needsAdmin?: boolean;
  /** Without a sideways scroll container, so that something in it can stay at the top while the dialog scrolls. */
  sticky?: boolean;
}

export interface SettingsSectionRecord {
  key: string;
  label: string;
  hint: string;
  tabs: readonly SettingsTab[];
}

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

/** In the order of the navigation. */
export const settingsSections: readonly SettingsSectionRecord[] = [
  {
    key: "you",
    label: "You",
    hint: "Your name, how the app looks and behaves on this machine, and what you have switched on for yourself.",
    tabs: [
      {
        key: "identity",
        label: "Identity",
        bodies: [{ key: "profile", title: "Identity", hint: "Your name and photo, from Quellan." }],
      },
      {
        key: "appearance",
        label: "Appearance",
        bodies: [
          {
            key: "theme",
            title: "Appearance",
            hint: "Palette, accent and interface scale. This machine only.",
          },
        ],
      },
      {
        key: "machine",
        label: "This machine",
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
        label: "Editor",
        bodies: [{ key: "editor", title: "Editor", hint: "How the Focus code editor behaves for you." }],
      },
      {
        key: "features",
        label: "Features",
        bodies: [
          {
            key: "myFeatures",
            title: "Features",
            hint: "Surfaces you can hide for yourself. Turning one off changes nothing for anyone else, and anything your organization has switched off is not yours to turn back on.",
          },
        ],
      },
    ],
  },
  {
    key: "myUsage",
    label: "My usage",
    hint: "What your own sessions have used. Only you see this page; your organization's admins see everyone's in the analytics view.",
    tabs: [{ key: "myUsage", label: "My usage", bodies: [{ key: "myUsage" }] }],
  },
  {
    key: "work",
    label: "How work runs",
    hint: "What a new card starts as, and the prompts you start from.",
    tabs: [
      { key: "cardDefaults", label: "Card defaults", bodies: [{ key: "cardDefaults" }] },
      { key: "templates", label: "Templates", bodies: [{ key: "templates" }] },
    ],
  },
  {
    key: "connections",
    label: "Connections",
    hint: "Every service this app talks to, with the key and endpoint it talks to it with.",
    tabs: [
      { key: "voxbury", label: "Voxbury", bodies: [{ key: "voxbury" }] },
      { key: "models", label: "AI providers", bodies: [{ key: "models" }] },
      {
        key: "integrations",
        label: "Integrations",
        bodies: [
          { key: "integrations" },
          { key: "timeTracking", title: "Time tracking", hint: "Where logged time is written." },
        ],
      },
      { key: "cloudflare", label: "Cloudflare", bodies: [{ key: "cloudflare" }, { key: "clientReview" }] },
      { key: "studio", label: "Fennick", bodies: [{ key: "studio" }] },
      { key: "email", label: "Email", bodies: [{ key: "mailgun" }] },
      {
        key: "sites",
        label: "WordPress",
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
    label: "Brain",
    hint: "Which client brain each project belongs to, how client brains are filled, and what is in the brain.",
    tabs: [
      { key: "brainProjects", label: "Projects", bodies: [{ key: "brainProjects" }] },
      {
        key: "clientBrains",
        label: "Client brains",
        needsClientBrains: true,
        sticky: true,
        bodies: [{ key: "clientBrains" }],
      },
      {
        key: "brainLog",
        label: "Brain log",
        needsAdmin: true,
        sticky: true,
        bodies: [{ key: "brainLog" }],
      },
    ],
  },
  {
    key: "brand",
    label: "Brand",
    hint: "Your own identity, your clients', and where finished design work is published.",
    tabs: [
      { key: "orgBrand", label: "Your brand", bodies: [{ key: "orgBrand" }] },
      { key: "brands", label: "Client brands", bodies: [{ key: "brands" }] },
      {
        key: "showcase",
        label: "Showcase",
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
    label: "Knowledge",
    hint: "What a session can read while it works. Shared with the whole team.",
    tabs: [
      {
        key: "docs",
        label: "Documentation",
        bodies: [
          {
            key: "docs",
            title: "Documentation",
            hint: "Self-hosted library documentation cached in your team’s Voxbury Worker. A library is crawled the first time a session asks for it, then served to every teammate from cache. Read-only.",
          },
        ],
      },
    ],
  },
  {
    key: "about",
    label: "About",
    hint: "Which version you are on, what changed in it, and whether the CLI behind it is current.",
    tabs: [
      {
        key: "version",
        label: "Version",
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
        label: "Changelog",
        bodies: [
          { key: "changelog", title: "Changelog", hint: "Every release up to the one you are running." },
        ],
      },
    ],
  },
];

/** Reached only by their key. */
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

/** Keys that callers and older links use, by the section that has taken their settings over. */
const movedSettings: Record<string, readonly string[]> = {
  you: ["profile", "general", "theme", "myFeatures", "editor"],
  work: ["cardDefaults", "templates"],
  connections: ["cloud", "models", "integrations", "teamwork", "timeTracking", "sites"],
  brain: ["brainProjects", "clientBrains", "brainLog"],
  brand: ["orgBrand", "brands", "showcase"],
  knowledge: ["docs"],
  about: ["claudeCli"],
};

export const legacySettingsTabs: ReadonlyMap<string, string> = new Map([
  ...[...settingsSections, ...hiddenSettingsSections].map(({ key }) => [key, key] as const),
  ...Object.entries(movedSettings).flatMap(([section, keys]) => keys.map((key) => [key, section] as const)),
]);

/** The section's key for whatever a caller names. */
export function settingsSectionForKey(key: string | undefined): string {
  return legacySettingsTabs.get(key ?? "") ?? "you";
}
