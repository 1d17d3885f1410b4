import { createRoot } from "react-dom/client";
import "./styles.css";
import { fixBrowserDifferences } from "./kit/browser-habits.js";
import { crashesRead } from "./kit/forms/unsaved-storage.js";
import { watchPresses } from "./kit/presses.js";
import { AppProviders } from "./shell/app-root/app-providers.js";
import { migrateLocalStorageKeys } from "./shell/app-root/migrate-storage.js";
import { applyStoredAppearance } from "./theme/appearance-store.js";
import { watchPresence } from "./theme/presence.js";

const root = document.getElementById("root");
if (root) {
  applyStoredAppearance();
  migrateLocalStorageKeys();
  fixBrowserDifferences();
  watchPresses();
  watchPresence();
  // Don't use React's strict mode, because it runs effects twice, which takes the focus away from open dialogs.
  void crashesRead.then(() => createRoot(root).render(<AppProviders />));
}
