import { resolve } from "node:path";
import tailwindcss from "@tailwindcss/vite";
import react from "@vitejs/plugin-react";
import { defineConfig, type Plugin } from "vite";
import { manualPages } from "./web-ui/settings/help/manual-pages.js";
import { firstPaint } from "./web-ui/theme/first-paint.js";

/** A running server to talk to while the page is served with hot reload. */
const serverAddress = `http://127.0.0.1:${process.env.PLENARA_DEV_SERVER_PORT ?? "7890"}`;

/** The package marks the calls that bind its keys as pure, so that the bundler would drop them all. */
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
    // What loads first is kept small by a test; the rest loads on demand.
    chunkSizeWarningLimit: 1_500,
    target: "es2022",
    rolldownOptions: {
      // A package of the Lab's canvas speaks to a compiler that is not used here.
      checks: { moduleLevelDirective: false },
      output: {
        // The server lets browsers keep only names that carry a hexadecimal hash.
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
