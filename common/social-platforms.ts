interface SocialPlatform {
  label: string;
  maxChars: number;
  /** How much readers see before the text is shortened. */
  visibleChars: number;
  /** With more posts per week than this, each one reaches fewer people. */
  rewardedPerWeek: number;
}

export const SOCIAL_PLATFORMS = {
  linkedin: { label: "LinkedIn", maxChars: 3_000, visibleChars: 210, rewardedPerWeek: 5 },
  instagram: { label: "Instagram", maxChars: 2_200, visibleChars: 125, rewardedPerWeek: 7 },
  facebook: { label: "Facebook", maxChars: 63_206, visibleChars: 477, rewardedPerWeek: 5 },
  x: { label: "X", maxChars: 280, visibleChars: 280, rewardedPerWeek: 21 },
  threads: { label: "Threads", maxChars: 500, visibleChars: 500, rewardedPerWeek: 14 },
} satisfies Record<string, SocialPlatform>;

export type SocialChannel = keyof typeof SOCIAL_PLATFORMS;
