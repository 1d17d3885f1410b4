/** A part of the app, or a chip, as far as it can be switched. */
interface Switchable {
  orgEnabled?: boolean | null;
  userEnabled?: boolean | null;
}

export type ToggleAction =
  | { label: string; next: boolean; reason?: undefined }
  /** Why the user can't do it. */
  | { label: string; next?: undefined; reason: string };

const NOT_YOURS = "Switched off for the whole organization, so this is not yours to turn on.";

/** What the user can do with it for themselves. The caller knows what a missing word of the organization means. */
export function featureToggleAction(isOnForOrg: boolean, { userEnabled }: Switchable): ToggleAction {
  if (!isOnForOrg) return { label: "Turn on for me", reason: NOT_YOURS };
  return userEnabled === false
    ? { label: "Turn on for me", next: true }
    : { label: "Turn off for me", next: false };
}
