/** How this computer's token for the team cloud stands. The settings explain it; all other screens send people there. */
export interface CloudTokenView {
  state: "held" | "refused" | "missing";
  /** Why Quellan gave none, in its own words. */
  refusal: string | null;
  /** Whether there is a Quellan to sign in to. */
  canSignIn: boolean;
}

export const TOKEN_REFUSED =
  "Voxbury doesn't accept this computer's token. See Settings → Connections → Voxbury.";
/** A locked keychain ends here, too. */
export const TOKEN_NEEDED = "Voxbury needs a token. See Settings → Connections → Voxbury.";
