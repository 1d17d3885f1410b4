/**
 * The names in the settings' navigation, by key. A text such as "Settings → Connections → Voxbury" refers to them, and
 * the page turns it into a button.
 */
export const settingsPaths = {
  you: {
    label: "You",
    tabs: {
      identity: "Identity",
      appearance: "Appearance",
      machine: "This machine",
      editor: "Editor",
      features: "Features",
    },
  },
  myUsage: { label: "My usage", tabs: { myUsage: "My usage" } },
  work: { label: "How work runs", tabs: { cardDefaults: "Card defaults", templates: "Templates" } },
  connections: {
    label: "Connections",
    tabs: {
      voxbury: "Voxbury",
      models: "AI providers",
      integrations: "Integrations",
      cloudflare: "Cloudflare",
      studio: "Fennick",
      email: "Email",
      sites: "WordPress",
    },
  },
  brain: {
    label: "Brain",
    tabs: { brainProjects: "Projects", clientBrains: "Client brains", brainLog: "Brain log" },
  },
  brand: { label: "Brand", tabs: { orgBrand: "Your brand", brands: "Client brands", showcase: "Showcase" } },
  knowledge: { label: "Knowledge", tabs: { docs: "Documentation" } },
  about: { label: "About", tabs: { version: "Version", changelog: "Changelog" } },
} as const;

/** The key of a section, and of its tab if there is one. */
export interface SettingsPath {
  section: string;
  tab?: string;
}

const pathsByName = new Map<string, SettingsPath>(
  Object.entries(settingsPaths).flatMap(([section, { label, tabs }]) => [
    ...Object.entries(tabs).map(
      ([tab, name]) => [`Settings → ${label} → ${name}`, { section, tab }] as const,
    ),
    [`Settings → ${label}`, { section }] as const,
  ]),
);

/** Each section comes after its tabs, so that the longest name matches. */
const NAMED_PATH = new RegExp(`(${[...pathsByName.keys()].join("|")})(?![\\w])`);

/** Splits a text at the names of settings, such as "Settings → Connections". Only these pieces have a `path`. */
export function splitAtSettingsPaths(text: string): { text: string; path?: SettingsPath | undefined }[] {
  return text
    .split(NAMED_PATH)
    .filter(Boolean)
    .map((piece) => ({ text: piece, path: pathsByName.get(piece) }));
}
