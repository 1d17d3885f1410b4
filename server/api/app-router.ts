import { agentsRouter, hooksRouter, sessionRouter } from "../agents/routers.js";
import { connectionsRouter } from "../store/cloud/router.js";
import { trustRouter } from "../store/trust/router.js";
import {
  accountRouter,
  claudeSetupRouter,
  claudeUpdateRouter,
  configRouter,
  dependenciesRouter,
  secretsRouter,
} from "./machine/routers.js";
import { createCaller, router } from "./procedures.js";

/** An area whose procedures arrive with it. */
const notYet = router({});

/** Every remote procedure is `<key>.<name>`. Each area exports its own group. */
export const appRouter = router({
  project: notYet,
  board: notYet,
  session: sessionRouter,
  hooks: hooksRouter,
  config: configRouter,
  connections: connectionsRouter,
  dependencies: dependenciesRouter,
  teamwork: notYet,
  claudeUpdate: claudeUpdateRouter,
  claudeSetup: claudeSetupRouter,
  account: accountRouter,
  secrets: secretsRouter,
  gmail: notYet,
  google: notYet,
  drive: notYet,
  integrations: notYet,
  inbox: notYet,
  memory: notYet,
  sow: notYet,
  insights: notYet,
  docs: notYet,
  coworker: notYet,
  review: notYet,
  reviewSites: notYet,
  notify: notYet,
  focus: notYet,
  trust: trustRouter,
  blueprint: notYet,
  dnaGit: notYet,
  deploy: notYet,
  sites: notYet,
  usage: notYet,
  adminUsers: notYet,
  teamTemplates: notYet,
  brand: notYet,
  time: notYet,
  marrowby: notYet,
  outreach: notYet,
  studio: notYet,
  capabilities: notYet,
  organizations: notYet,
  seo: notYet,
  ads: notYet,
  agents: agentsRouter,
  scratch: notYet,
  brainLoad: notYet,
  brain: notYet,
  brainLog: notYet,
});

export type AppRouter = typeof appRouter;

/** Calls procedures from within the process, with their checks and their errors. */
export const createAppCaller = createCaller(appRouter);
