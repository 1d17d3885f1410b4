/** Whether the organization and the user have switched on a part of the app, or a chip. */
interface Switchable {
  orgEnabled?: boolean | null;
  userEnabled?: boolean | null;
}

export type ToggleAction =
  | { label: string; next: boolean; reason?: undefined }
  /** The reason why the user can't do it. */
  | { label: string; next?: undefined; reason: string };

const NOT_YOURS = "Switched off for the whole organization, so this is not yours to turn on.";

/**
 * Returns what the button next to a feature or chip does for this user. If the organization has switched it off,
 * returns the reason why the user can't switch it on.
 */
export function featureToggleAction(isOnForOrg: boolean, { userEnabled }: Switchable): ToggleAction {
  if (!isOnForOrg) return { label: "Turn on for me", reason: NOT_YOURS };
  return userEnabled === false
    ? { label: "Turn on for me", next: true }
    : { label: "Turn off for me", next: false };
}
