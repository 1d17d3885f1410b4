import { createRoot } from "react-dom/client";
import "./styles.css";
import { AppProviders } from "./shell/app-root/app-providers.js";
import { migrateLocalStorageKeys } from "./shell/app-root/migrate-storage.js";
import { applyStoredAppearance } from "./theme/appearance-store.js";

const root = document.getElementById("root");
if (root) {
  applyStoredAppearance();
  migrateLocalStorageKeys();
  // Without the strict mode: its double effects take the focus from open dialogs.
  createRoot(root).render(<AppProviders />);
}
