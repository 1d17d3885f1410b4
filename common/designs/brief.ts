export const BUILD_TYPES = ["website", "landing", "presentation", "styleguide", "email"] as const;
export type BuildType = (typeof BUILD_TYPES)[number];

/** How a design uses the colours that the brand already has: for the whole palette, only for accents, or not at all. */
export const PALETTE_INTENTS = ["logo", "logo-accent", "strategy"] as const;
export type PaletteIntent = (typeof PALETTE_INTENTS)[number];

/** Whether uploaded files show the brand, or say what to build. */
export const EXAMPLE_MODES = ["reference", "source"] as const;
export type ExampleMode = (typeof EXAMPLE_MODES)[number];

/** The requirements for a new design. */
export interface DesignBrief {
  domain?: string;
  competitors: string[];
  brandDescription: string;
  brandVision: string;
  future?: string;
  /** The tone and the audience from the client's profile. */
  tone?: string;
  targetAudience?: string;
  buildType: BuildType;
  paletteIntent?: PaletteIntent;
  hasExample: boolean;
  exampleMode?: ExampleMode;
  /** Whether the example is a brief from an earlier conversation with the client. */
  hasBrief: boolean;
  /** The elements of the team's recent designs, so that the new design looks different. */
  recentSelections?: string[];
}
