/*
 * Checks the button's label and effect for the combinations of the organization's and the user's
 * switch. The last two rows show that the organization's wins, whatever the user has chosen.
 */
import { expect, it } from "vitest";
import { featureToggleAction } from "./toggle-action.js";

const reason = "Switched off for the whole organization, so this is not yours to turn on.";

// toEqual ignores undefined properties, so the rows needn't list a missing next or reason.
it.each([
  ["on", true, undefined, { label: "Turn off for me", next: false }],
  ["hidden by the user", true, false, { label: "Turn on for me", next: true }],
  ["off for everyone", false, true, { label: "Turn on for me", reason }],
  ["off for everyone and hidden by the user", false, false, { label: "Turn on for me", reason }],
])("offers the right action for a feature that is %s", (_, isOnForOrg, userEnabled, action) => {
  expect(featureToggleAction(isOnForOrg, { userEnabled })).toEqual(action);
});
