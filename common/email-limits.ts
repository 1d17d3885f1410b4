/** Limits of mail clients, for writing and for checking HTML e-mails. */
export const EMAIL_LIMITS = {
  /** Gmail hides everything after this. */
  maxBytes: 102_000,
  contentWidth: 600,
  minBodyPx: 14,
  minAnyPx: 13,
  minTapPx: 44,
  subjectChars: 65,
  preheaderChars: 90,
} as const;
