/** The result of updating the gallery. Includes errors, because the design stays published anyway. */
export interface ShowcaseOutcome {
  showcaseUrl?: string;
  showcaseError?: string;
  showcaseHint?: string;
  showcaseDisabled?: string;
  syncEnabled: boolean;
  remoteFetchAttempted: boolean;
  remoteFetchSucceeded: boolean;
  remoteEntries: number;
}

const REFUSED_SIGN_IN =
  /not logged in|authentication|unauthori[sz]ed|invalid[_\s-]?grant|expired|API token|10000/i;

/** Explains what the user can do if the gallery could not be updated. */
export function designUploadAdvice(failure: string): string {
  if (failure.includes("Design upload failed") && REFUSED_SIGN_IN.test(failure))
    return "Your organization's brain refused this machine's token. Run `plenara quellan login`, then restart Plenara. The design itself is live; only the gallery listing was not written.";
  return "The design is live at its own URL; only the gallery index was not updated. Republishing, or regenerating the showcase from Settings → Brand → Showcase, will add it.";
}

export function showcaseOffNotice(): string {
  return "The cross-project showcase is switched off on this machine, so this design will not appear in the gallery. Turn it on in Settings → Brand → Showcase. The design itself is live at its own URL.";
}
