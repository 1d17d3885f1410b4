/*
 * Keeps the panel's height from 120 to 900, normally 360.
 */
import { storedHeight } from "../../shell/sessions/stored-value.js";

export const panelHeight = storedHeight("vintrel:terminalPanelHeight", { min: 120, max: 900, usual: 360 });
