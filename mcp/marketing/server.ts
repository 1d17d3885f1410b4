/*
 * Puts the marketing tools behind one tool server. TOOLS is the single list for both sides: the
 * server publishes its descriptions and looks up each call in it by name. The chosen tool
 * validates the arguments itself, so they are passed on untouched.
 */
import type { Server } from "@modelcontextprotocol/sdk/server/index.js";
import { createToolServer, serveStdio } from "../tool-server.js";
import { adsBudgetSplit } from "./ads-budget-split.js";
import { contentCounts } from "./content-counts.js";
import { emailHtmlCheck } from "./email-html-check.js";
import { emailPlanVolume } from "./email-plan-volume.js";
import type { MarketingTool } from "./marketing-tool.js";
import { socialCopyCheck } from "./social-copy-check.js";
import { socialSchedule } from "./social-schedule.js";

const TOOLS: readonly MarketingTool[] = [
  adsBudgetSplit,
  socialSchedule,
  socialCopyCheck,
  emailPlanVolume,
  emailHtmlCheck,
  contentCounts,
];

export function createMarketingToolsServer(): Server {
  // Copies just the three descriptive fields, which leaves the answer function out of what is
  // published.
  return createToolServer({
    name: "plenara-marketing-tools",
    version: "1.0.0",
    tools: TOOLS.map(({ name, description, inputSchema }) => ({ name, description, inputSchema })),
    // Being async, it turns an unknown name or an error from the tool into a rejected promise.
    async call(name, args) {
      const tool = TOOLS.find((known) => known.name === name);
      if (!tool) throw new Error(`Unknown tool: ${name}`);
      return tool.answer(args);
    },
  });
}

export function runMarketingToolsMcp(): Promise<void> {
  return serveStdio(createMarketingToolsServer());
}
