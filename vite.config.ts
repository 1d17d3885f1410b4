import { resolve } from "node:path";
import tailwindcss from "@tailwindcss/vite";
import react from "@vitejs/plugin-react";
import { defineConfig, type Plugin } from "vite";
import { manualPages } from "./web-ui/settings/help/manual-pages.js";
import { firstPaint } from "./web-ui/theme/first-paint.js";

/** The running server to which calls are forwarded while Vite serves the page with hot reload. */
const serverAddress = `http://127.0.0.1:${process.env.PLENARA_DEV_SERVER_PORT ?? "7890"}`;

/**
 * Keeps the key bindings of the Emacs package. The package marks the calls that create them as pure, so the bundler
 * would drop them.
 */
function keepEmacsKeys(): Plugin {
  return {
    name: "keep-emacs-keys",
    transform: {
      filter: { id: /codemirror-emacs/ },
      handler: (code) => ({ code: code.replaceAll("/*@__PURE__*/EmacsHandler", "EmacsHandler"), map: null }),
    },
  };
}

export default defineConfig({
  root: resolve(import.meta.dirname, "web-ui"),
  plugins: [react(), tailwindcss(), firstPaint(), manualPages(), keepEmacsKeys()],
  build: {
    outDir: resolve(import.meta.dirname, "dist/web-ui"),
    emptyOutDir: true,
    // Don't warn about large files that are loaded on demand. A test limits the size of what the page loads first.
    chunkSizeWarningLimit: 1_500,
    target: "es2022",
    // Don't list the imports of each screen in the page's first script. Loading them in advance only saves some
    // milliseconds, because the server is on the same machine.
    modulePreload: { resolveDependencies: () => [] },
    rolldownOptions: {
      // Don't warn about a package of the Lab's canvas that contains an instruction for a compiler that we don't use.
      checks: { moduleLevelDirective: false },
      output: {
        // Use hexadecimal hashes, because the server only lets browsers cache files with such a hash in their name.
        hashCharacters: "hex",
        entryFileNames: "assets/[name].[hash:10].js",
        chunkFileNames: "assets/[name].[hash:10].js",
        assetFileNames: "assets/[name].[hash:10][extname]",
      },
    },
  },
  server: {
    host: "127.0.0.1",
    proxy: {
      "/api": serverAddress,
      "/trpc": { target: serverAddress, ws: true },
      "/ws": { target: serverAddress, ws: true },
      "/changelog.json": serverAddress,
    },
  },
});
