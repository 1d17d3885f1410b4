/** The services to which hours can be logged. */
export const TIME_DESTINATIONS = ["teamwork", "clockify", "marrowby"] as const;

export type TimeDestination = (typeof TIME_DESTINATIONS)[number];

/** The names of these services on the screen. */
export const TIME_TRACKERS: Record<TimeDestination, string> = {
  teamwork: "Teamwork",
  clockify: "Clockify",
  marrowby: "Marrowby",
};

/** Where the user sets up these services. The settings page itself says "below" instead. */
export const TRACKER_SETTINGS = "in Settings → Connections → Integrations";
