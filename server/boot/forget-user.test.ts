/*
 * Fills several of the process's memories as one user, signs that user out, and checks that none
 * of it can be read afterwards. The state belongs to modules and not to a context, so only
 * `forgetUser` stands between two users of the same process.
 */
import { expect, it } from "vitest";
import { getJob, startJob } from "../agents/background-jobs.js";
import {
  organizationSwitcher,
  registerOrganizationSwitcher,
} from "../cloud/identity/organization-switcher.js";
import { currentBrand, setCurrentBrand } from "../store/brand/current-brand.js";
import { loadOrgConnections, orgConnectionsSnapshot } from "../store/cloud/org-connections.js";
import { pendingWorkspace, setWorkspaceClaimState } from "../store/cloud/workspace-claim.js";
import { forgetUser } from "./forget-user.js";

it("leaves nothing of a user for the next one, even without a network", async () => {
  const answer = { upstream: "live", connections: { email: { configured: true, config: {}, secrets: {} } } };
  await loadOrgConnections(async () => answer);
  setWorkspaceClaimState("building");
  setCurrentBrand({ ...currentBrand(), companyName: "First & Co" });
  registerOrganizationSwitcher({ list: async () => [], use: async () => ({ ok: true, active: null }) });
  const { id } = startJob(async () => "a draft to their client");

  await forgetUser();
  // Loading fails here, so no new answer can replace the earlier user's connections. They must
  // come out empty and not known, rather than as the last ones that were loaded.
  await loadOrgConnections(() => Promise.reject(new Error("offline")));
  expect(orgConnectionsSnapshot()).toMatchObject({ connections: {}, known: false });
  expect(pendingWorkspace()).toBeNull();
  expect(currentBrand()).not.toMatchObject({ companyName: "First & Co" });
  expect(organizationSwitcher()).toBeNull();
  expect(getJob(id)).toBeUndefined();
});
