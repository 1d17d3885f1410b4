/** The services to which hours can be logged. */
export const TIME_DESTINATIONS = ["teamwork", "clockify", "marrowby"] as const;

export type TimeDestination = (typeof TIME_DESTINATIONS)[number];

/** What each service is called on the screen. */
export const TIME_TRACKERS: Record<TimeDestination, string> = {
  teamwork: "Teamwork",
  clockify: "Clockify",
  marrowby: "Marrowby",
};

/** Where the user sets up time tracking, as the end of a sentence. The settings page itself says "below" instead. */
export const TRACKER_SETTINGS = "in Settings → Connections → Integrations";
