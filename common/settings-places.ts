/**
 * The names of all that the settings' navigation shows, by key. Texts name a place as "Settings → Connections → Voxbury",
 * and the page makes a button of it.
 */
export const settingsPlaces = {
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

/** The key of a section, then of its tab. */
export interface SettingsPlace {
  section: string;
  tab?: string;
}

const places = new Map<string, SettingsPlace>(
  Object.entries(settingsPlaces).flatMap(([section, { label, tabs }]) => [
    ...Object.entries(tabs).map(
      ([tab, name]) => [`Settings → ${label} → ${name}`, { section, tab }] as const,
    ),
    [`Settings → ${label}`, { section }] as const,
  ]),
);

/** Each section stands behind its tabs, so that the longest name counts. */
const NAMED_PLACE = new RegExp(`(${[...places.keys()].join("|")})(?![\\w])`);

/** A text in its pieces: words, and places that can be opened. */
export function splitAtPlaces(text: string): { text: string; place?: SettingsPlace | undefined }[] {
  return text
    .split(NAMED_PLACE)
    .filter(Boolean)
    .map((piece) => ({ text: piece, place: places.get(piece) }));
}
