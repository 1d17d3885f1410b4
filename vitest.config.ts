import { availableParallelism } from "node:os";
import react from "@vitejs/plugin-react";
import { defineConfig } from "vitest/config";
import { manualPages } from "./web-ui/settings/help/manual-pages.js";

/** Unit tests are next to the file that they test. Flows run the built program and a real browser. */
export default defineConfig({
  plugins: [react(), manualPages()],
  test: {
    // Most tests wait for programs and pages, so run as many at once as the processor can. Both projects have the same
    // number, so that they share these workers. The flows take longest and start first, and the unit tests use the
    // workers that become free.
    maxWorkers: availableParallelism(),
    // This limit only ends a wait for something that never happens. It is long, so that a busy machine doesn't reach
    // it.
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
