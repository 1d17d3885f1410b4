export const BUILD_TYPES = ["website", "landing", "presentation", "styleguide", "email"] as const;
export type BuildType = (typeof BUILD_TYPES)[number];

/** What becomes of the colours that a brand has: the whole palette, accents in another one, or nothing. */
export const PALETTE_INTENTS = ["logo", "logo-accent", "strategy"] as const;
export type PaletteIntent = (typeof PALETTE_INTENTS)[number];

/** Whether uploaded files show the brand, or say what to build. */
export const EXAMPLE_MODES = ["reference", "source"] as const;
export type ExampleMode = (typeof EXAMPLE_MODES)[number];

/** What is asked of a new design. */
export interface DesignBrief {
  domain?: string;
  competitors: string[];
  brandDescription: string;
  brandVision: string;
  future?: string;
  /** How the client's profile wants the brand to sound, and to whom. */
  tone?: string;
  targetAudience?: string;
  buildType: BuildType;
  paletteIntent?: PaletteIntent;
  hasExample: boolean;
  exampleMode?: ExampleMode;
  /** The example is a brief from an earlier talk with the client. */
  hasBrief: boolean;
  /** What recent designs of the team were made of, so that this one is different. */
  recentSelections?: string[];
}
