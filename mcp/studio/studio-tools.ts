/*
 * Describes the studio's tools to an agent, and sets how long one call may wait. handleStudioTool
 * carries the tools out by name, so a name changed here must change there too.
 */
import type { Tool } from "@modelcontextprotocol/sdk/types.js";

/** How long one call waits for a job. Agents give up on calls that take much longer. */
export const CALL_WAIT_MS = 150_000;

/**
 * Builds the schema of a string argument, since several differ only in their description.
 */
const text = (description: string) => ({ type: "string", description });
/**
 * Shared by the two tools that save a file, so `out` and `overwrite` mean the same when an agent
 * continues a job.
 */
const target = {
  out: text("File path relative to the worktree, such as clients/acme/output/assets/hero.jpg"),
  overwrite: { type: "boolean", description: "Replace an existing file at out. Default false." },
};

/**
 * The wait in the description is computed from the constant: 150_000 / 1000 tells the agent 150 s.
 */
export const STUDIO_TOOLS: readonly Tool[] = [
  {
    name: "studio_cartridges",
    description:
      "List what the organization's hosted Fennick can generate: each cartridge's id, inputs and cost estimate. Generation spends the organization's FAL credits.",
    inputSchema: { type: "object", properties: {} },
  },
  {
    name: "studio_generate",
    description: `Generate one asset with a Fennick cartridge and save it into this card's worktree. Waits up to ${CALL_WAIT_MS / 1000} s; if the job is still running, returns its jobId for studio_job. Spends the organization's FAL credits.`,
    inputSchema: {
      type: "object",
      properties: {
        cartridgeId: text("A cartridge id from studio_cartridges, such as image"),
        args: {
          type: "object",
          description: "The cartridge's inputs by name, such as { prompt, size }",
        },
        ...target,
      },
      required: ["cartridgeId", "out"],
    },
  },
  {
    name: "studio_job",
    description:
      "Keep waiting for a Fennick job that studio_generate returned while still running, and save its asset into this card's worktree.",
    inputSchema: {
      type: "object",
      properties: { jobId: { type: "string" }, ...target },
      required: ["jobId", "out"],
    },
  },
];
