/*
 * Clears what the process remembers of a user: first what the modules hold, then a file in the
 * data folder. The resets are called one after another without waiting, and only the deletion of
 * the file is awaited. A caller should wait for the promise before the next user signs in, because
 * the file may exist until then.
 */
import { rm } from "node:fs/promises";
import { join } from "node:path";
import { clearJobs } from "../agents/background-jobs.js";
import { expectLateCards } from "../api/project/cloud/late-cards.js";
import { forgetLastCards } from "../api/project/overviews/board-cards.js";
import { forgetBoardStats } from "../api/project/overviews/board-stats.js";
import { forgetRefusedRuns } from "../cloud/brain-load/backfill.js";
import { forgetRefusedSetups } from "../cloud/brain-load/scheduler.js";
import { registerOrganizationSwitcher } from "../cloud/identity/organization-switcher.js";
import { forgetScopeStates } from "../cloud/scope/scope-states.js";
import { forgetReviews } from "../cowork/chips/build/review-status.js";
import { forgetAppSkills } from "../cowork/chips/skills/run-options.js";
import { forgetReviewSamples } from "../cowork/chips/unattended/review-sample.js";
import { forgetCardColumns } from "../cowork/items/linked-card-status.js";
import { forgetMailAccount } from "../integrations/inbox/forget-account.js";
import { forgetAccessChecks } from "../sites/deploy/access/preflight.js";
import { forgetFeedbackCards } from "../sites/reviews/threads-to-card.js";
import { forgetSites } from "../sites/wordpress/site-connections.js";
import { activeSessionCards } from "../store/board/active-session-cards.js";
import { clearCurrentBrand } from "../store/brand/current-brand.js";
import { forgetWriteBack } from "../store/brand/write-back.js";
import { forgetUnanswered } from "../store/cloud/ask-cloud.js";
import { forgetOrgConnections, ORG_CONNECTIONS_FILE } from "../store/cloud/org-connections.js";
import { forgetTokenOutcomes } from "../store/cloud/token-outcome.js";
import { forgetWorkspaceClaim } from "../store/cloud/workspace-claim.js";
import { getDataDir } from "../store/paths.js";

/**
 * Forgets everything about the user and their team after a sign-out, because somebody else may sign in to the same
 * process. Every module that remembers such data must be reset here.
 */
export async function forgetUser(): Promise<void> {
  // After this, `organizationSwitcher()` returns null until another switcher is registered.
  registerOrganizationSwitcher(null);
  forgetWorkspaceClaim();
  forgetTokenOutcomes();
  forgetUnanswered();
  // The connections also have a file, which is deleted at the end. A change to one of these two
  // steps must consider the other.
  forgetOrgConnections();
  forgetScopeStates();
  forgetRefusedRuns();
  forgetRefusedSetups();
  forgetReviewSamples();
  forgetCardColumns();
  forgetReviews();
  forgetAppSkills();
  forgetMailAccount();
  forgetSites();
  forgetFeedbackCards();
  forgetAccessChecks();
  clearCurrentBrand();
  forgetWriteBack();
  // The id of an earlier job finds nothing from here on, so the next user can't fetch a text that
  // was written for the last one.
  clearJobs();
  forgetBoardStats();
  forgetLastCards();
  expectLateCards();
  activeSessionCards.clear();
  // With `force`, a missing file is no error, so signing out works even if no connections were
  // ever saved. Other errors, such as a missing permission, still reject the promise. This step is
  // last so that the resets above have run by then.
  await rm(join(getDataDir(), ORG_CONNECTIONS_FILE), { force: true });
}
