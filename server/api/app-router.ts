/*
 * Joins the routers of the server's feature areas into one tree. It holds no logic of its own:
 * each imported router brings its procedures, and the tree decides under which name they can be
 * reached. The tree is then used in two ways: through its type, and through a caller that runs
 * procedures without a network request. A router that is imported but not entered in the tree
 * can't be reached through either. The test beside it walks the finished tree, so the object
 * inputs of newly added procedures are checked for project ids as well.
 */
import { agentsRouter, hooksRouter, sessionRouter } from "../agents/routers.js";
import {
  adminUsersRouter,
  brainLoadRouter,
  brainLogRouter,
  brainRouter,
  docsRouter,
  insightsRouter,
  memoryRouter,
  organizationsRouter,
  sowRouter,
  usageRouter,
} from "../cloud/routers.js";
import { adsRouter, brandRouter, capabilitiesRouter, coworkerRouter, seoRouter } from "../cowork/routers.js";
import { focusRouter } from "../focus/routers.js";
import {
  driveRouter,
  gmailRouter,
  googleRouter,
  inboxRouter,
  integrationsRouter,
  marrowbyRouter,
  outreachRouter,
  scratchRouter,
  teamworkRouter,
  timeRouter,
} from "../integrations/routers.js";
import { blueprintRouter } from "../lab/routers.js";
import {
  deployRouter,
  dnaGitRouter,
  notifyRouter,
  reviewRouter,
  reviewSitesRouter,
  sitesRouter,
  studioRouter,
  teamTemplatesRouter,
} from "../sites/routers.js";
import { connectionsRouter } from "../store/cloud/router.js";
import { trustRouter } from "../store/trust/router.js";
import { boardRouter } from "./board/router.js";
import {
  accountRouter,
  claudeSetupRouter,
  claudeUpdateRouter,
  configRouter,
  dependenciesRouter,
  secretsRouter,
} from "./machine/routers.js";
import { createCaller, router } from "./procedures.js";
import { projectRouter } from "./project/router.js";

/** The key of a router is the first part of its procedures' names, such as `board.getCard`. */
export const appRouter = router({
  project: projectRouter,
  board: boardRouter,
  session: sessionRouter,
  hooks: hooksRouter,
  config: configRouter,
  connections: connectionsRouter,
  dependencies: dependenciesRouter,
  teamwork: teamworkRouter,
  claudeUpdate: claudeUpdateRouter,
  claudeSetup: claudeSetupRouter,
  account: accountRouter,
  secrets: secretsRouter,
  gmail: gmailRouter,
  google: googleRouter,
  drive: driveRouter,
  integrations: integrationsRouter,
  inbox: inboxRouter,
  memory: memoryRouter,
  sow: sowRouter,
  insights: insightsRouter,
  docs: docsRouter,
  coworker: coworkerRouter,
  review: reviewRouter,
  reviewSites: reviewSitesRouter,
  notify: notifyRouter,
  focus: focusRouter,
  trust: trustRouter,
  blueprint: blueprintRouter,
  dnaGit: dnaGitRouter,
  deploy: deployRouter,
  sites: sitesRouter,
  usage: usageRouter,
  adminUsers: adminUsersRouter,
  teamTemplates: teamTemplatesRouter,
  brand: brandRouter,
  time: timeRouter,
  marrowby: marrowbyRouter,
  outreach: outreachRouter,
  studio: studioRouter,
  capabilities: capabilitiesRouter,
  organizations: organizationsRouter,
  seo: seoRouter,
  ads: adsRouter,
  agents: agentsRouter,
  scratch: scratchRouter,
  brainLoad: brainLoadRouter,
  brain: brainRouter,
  brainLog: brainLogRouter,
});

/**
 * Code that imports only this type knows the procedures' names, inputs and outputs without loading
 * the server, because TypeScript erases types. Renaming a key above shows up as a compile error
 * there, but not where a name is passed as plain text.
 */
export type AppRouter = typeof appRouter;

/** Calls procedures inside this process, with the same checks and errors as a request. */
export const createAppCaller = createCaller(appRouter);
