/**
 * The test bench.
 *
 * Each test file runs in its own sandbox: a home folder, a data directory and an environment that nothing else uses. So
 * tests can call the program's functions directly. `fileSandbox()` returns the sandbox's paths. A test that needs a fresh
 * sandbox, or runs programs, opens one. It closes after the test, which fails if a process is still running:
 *
 * ```ts
 * const sandbox = openSandbox();
 * const repo = await makeRepo({ sandbox, origin: true, files: { "a.txt": "a" } });
 * answerTool(sandbox, { tool: "gh", args: ["auth", "status"], exit: 1, stderr: "not signed in" });
 * const { code, stdout, stderr } = await runProgram(sandbox, ["add", repo]);
 * expect(toolCalls(sandbox, "gh")).toHaveLength(1);
 * steerAgent(sandbox.agentDir, { reply: "Fixed." });
 * ```
 *
 * `steerAgent` changes the settings of the stand-in agent, and `agentLog` returns what it has logged.
 */

export {
  type AgentLogEntry,
  type AgentProgram,
  type AgentSettings,
  agentEvent,
  agentLog,
  bytesReceived,
  releaseAgent,
  steerAgent,
} from "../stand-ins/claude/control.js";
export { type Api, apiOf } from "./api.js";
export { expectPageError, openBrowser, openPage, type PageOptions } from "./browser.js";
export {
  type ClientSite,
  openClientSite,
  packed,
  redirectTo,
  sendSlowly,
} from "./client-site.js";
export { type ClockifyService, openClockify } from "./clockify.js";
export type { CloudProject, CloudRow } from "./cloud-board.js";
export type { CloudBrains, CloudLoadRun } from "./cloud-brain.js";
export type { CloudBrand } from "./cloud-brand.js";
export { type CloudClientEmail, newClientEmail } from "./cloud-client-emails.js";
export type { CloudDeployRun, CloudDeploys } from "./cloud-deploys.js";
export { type CloudFeature, newCloudFeature } from "./cloud-features.js";
export type { CloudHandler, CloudReply, CloudRequest, Replacement, Route } from "./cloud-http.js";
export type { CloudFile } from "./cloud-memory-files.js";
export type { CloudRegistry } from "./cloud-registry.js";
export type { CloudReviews } from "./cloud-reviews.js";
export { type CloudScope, newCloudScope, savedScope } from "./cloud-scope.js";
export { COWORK_SLUG, type CoworkAmounts, type CoworkData, fillCowork } from "./cowork-data.js";
export { cpuTime } from "./cpu-time.js";
export { type DesignHost, openDesignHost } from "./design-host.js";
export { SHIPPED_SKILLS } from "./design-skill.js";
export { DESKTOP, type Desktop, openScreen, type Screen, startDesktop } from "./desktop.js";
export { makeDocx, makePdf, makeXlsx } from "./documents.js";
export { findUnreportedGitFailures, type Question } from "./failing-git.js";
export { type FennickService, openFennick } from "./fennick.js";
export { type GitHub, openGitHub } from "./github.js";
export { GOOGLE_DOCUMENT, type GoogleAccount, openGoogleAccount } from "./google.js";
export { assertIsolated, assertIsolatedLoginShell } from "./guard.js";
export { type IdentityService, openIdentityService } from "./identity-service.js";
export { type LivePage, type LiveSites, type LiveSitesOptions, openLiveSites } from "./live-sites.js";
export { type MarrowbyService, openMarrowby } from "./marrowby.js";
export { GREETING, type McpClient, openMcpClient, readMessages } from "./mcp-client.js";
export { type LocalModel, openLocalModel } from "./model-server.js";
export { openPerson, type Person, type PersonOptions } from "./person.js";
export { isAlive } from "./processes.js";
export {
  type ProgramOptions,
  type ProgramResult,
  type RunningProgram,
  runProgram,
  startProgram,
} from "./program.js";
export { git, makeRepo, type RepoOptions } from "./repo.js";
export {
  endTmuxServers,
  fileSandbox,
  freePort,
  openSandbox,
  type Sandbox,
  type SandboxOptions,
} from "./sandbox.js";
export { type ProcedureAnswer, type ServedPage, servePage } from "./serve-page.js";
export { type RunningServer, type ServerOptions, startServer } from "./server.js";
export { openShownBrowser } from "./shown-browser.js";
export {
  answerTool,
  type StandIn,
  serveOverSsh,
  type ToolAnswer,
  type ToolCall,
  toolCalls,
} from "./stand-ins.js";
export { openStudioBuild, STUDIO_BUILD } from "./studio-build.js";
export { type CloudTrouble, openTeamCloud, type TeamCloud } from "./team-cloud.js";
export { fillTeam, type TeamData } from "./team-data.js";
export { openTeamwork, TEAMWORK_PROJECT, TEAMWORK_WORKFLOW, type TeamworkService } from "./teamwork.js";
