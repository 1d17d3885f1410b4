import { availableParallelism } from "node:os";
import react from "@vitejs/plugin-react";
import { defineConfig } from "vitest/config";
import { manualPages } from "./web-ui/settings/help/manual-pages.js";

/** Unit tests lie beside their file; flows run the built program and a real browser. */
export default defineConfig({
  plugins: [react(), manualPages()],
  test: {
    // Most tests wait for programs and pages rather than compute. With the same number for both projects they share
    // one pool: the flows, which take longest, begin, and the unit tests fill up what they leave free.
    maxWorkers: availableParallelism(),
    // Limits are for what never comes, and not for how fast a busy machine is.
    expect: { poll: { timeout: 30_000 } },
    projects: [
      {
        extends: true,
        test: {
          name: "unit",
          include: ["{common,server,cli,mcp,desktop,web-ui,scripts,test}/**/*.test.{ts,tsx,mjs}"],
          exclude: ["test/flows/**"],
          setupFiles: ["test/setup.ts"],
          testTimeout: 300_000,
          hookTimeout: 60_000,
        },
      },
      {
        extends: true,
        test: {
          name: "flows",
          include: ["test/flows/**/*.test.ts"],
          setupFiles: ["test/setup.ts"],
          testTimeout: 480_000,
          hookTimeout: 120_000,
        },
      },
    ],
  },
});
