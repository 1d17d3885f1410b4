import { createToolServer, serveStdio } from "../tool-server.js";
import { handleStudioTool } from "./handle-studio-tool.js";
import { httpStudioApi } from "./studio-api.js";
import { STUDIO_TOOLS } from "./studio-tools.js";

interface StudioMcpOptions {
  /** The local server's address. */
  url: string;
  /** The session's folder. Nothing is written outside it. */
  worktree: string;
}

/** Lets an agent create pictures and other assets, and saves them among its card's files. */
export function runStudioMcp({ url, worktree }: StudioMcpOptions): Promise<void> {
  const api = httpStudioApi(url);
  return serveStdio(
    createToolServer({
      name: "plenara-studio",
      version: "1.0.0",
      tools: STUDIO_TOOLS,
      call: (name, args) => handleStudioTool(api, { worktree }, name, args),
    }),
  );
}
