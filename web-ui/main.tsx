import { createRoot } from "react-dom/client";
import "./styles.css";
import { applyStoredAppearance } from "./theme/appearance-store.js";

const root = document.getElementById("root");
if (root) {
  applyStoredAppearance();
  createRoot(root).render(<p>Plenara</p>);
}
