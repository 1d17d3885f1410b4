import { createToolServer, serveStdio } from "../tool-server.js";
import { httpBoardApi } from "./board-api.js";
import { BOARD_TOOLS } from "./board-tools.js";
import { handleBoardTool } from "./handle-board-tool.js";

interface BoardMcpOptions {
  /** The local server's address. */
  url: string;
  slug: string;
  /** The agent's session. It can only start and complete cards that it created, and create a limited number of them. */
  session: string;
  /** The card that the session works on, if there is one. */
  card?: string;
}

/** Gives an agent tools for its own project's board. */
export function runBoardMcp({ card, ...board }: BoardMcpOptions): Promise<void> {
  const api = httpBoardApi(board);
  return serveStdio(
    createToolServer({
      name: "plenara-board",
      version: "1.0.0",
      tools: BOARD_TOOLS,
      async call(name, args) {
        const beside: string[] = [];
        const text = await handleBoardTool(api, card, name, args, (more) => void beside.push(more));
        return { content: [text, ...beside].map((text) => ({ type: "text", text })) };
      },
    }),
  );
}
