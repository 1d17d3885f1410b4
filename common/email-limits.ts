/** What mail clients bear, for those who write HTML mail and those who check it. */
export const EMAIL_LIMITS = {
  /** Gmail hides what comes after this. */
  maxBytes: 102_000,
  contentWidth: 600,
  minBodyPx: 14,
  minAnyPx: 13,
  minTapPx: 44,
  subjectChars: 65,
  preheaderChars: 90,
} as const;
