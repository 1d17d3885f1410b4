/** The services that hours go to. */
export const TIME_DESTINATIONS = ["teamwork", "clockify", "marrowby"] as const;

export type TimeDestination = (typeof TIME_DESTINATIONS)[number];

/** As people know them. */
export const TIME_TRACKERS: Record<TimeDestination, string> = {
  teamwork: "Teamwork",
  clockify: "Clockify",
  marrowby: "Marrowby",
};

/** Where they are set up. That page itself says "below". */
export const TRACKER_SETTINGS = "in Settings → Connections → Integrations";
