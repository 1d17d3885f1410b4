/*
 * Maps the states of milestones and scope items to the words and tones that present them, and
 * shortens item ids for display. An id of up to 12 characters stays whole, and a longer one keeps
 * its last six.
 */
import type { ScopeState } from "../../../common/records/scope.js";
import type { Tone } from "../../kit/tone.js";

/**
 * The state types are derived from the record, so a state added there doesn't compile here until
 * each `Record` below has an entry for it.
 */
type Status = NonNullable<ScopeState["status"]>;
export type MilestoneState = Status["milestones"][string];
export type ScopeItemStatus = Status["items"][string];

export const milestoneStateLabels: Record<MilestoneState, string> = {
  behind: "Behind",
  at_risk: "At risk",
  on_track: "On track",
  done: "Complete",
  no_dates: "No timeframe",
};
export const milestoneStateTones: Record<MilestoneState, Tone> = {
  behind: "blocked",
  at_risk: "warn",
  on_track: "review",
  done: "done",
  no_dates: "neutral",
};
export const scopeItemStatusLabels: Record<ScopeItemStatus, string> = {
  not_started: "Not started",
  in_progress: "In progress",
  complete: "Complete",
};
export const scopeItemStatusTones: Record<ScopeItemStatus, Tone> = {
  not_started: "neutral",
  in_progress: "review",
  complete: "done",
};

/** Returns an item's id in the short form that agents get. The ids of saved items are long. */
export const shortItemId = (id: string) => (id.length > 12 ? id.slice(-6) : id);
