import { SETUP_TERMINAL_ID } from "../../terminal/terminal-id.js";
import { TerminalTab } from "../../terminal/terminal-tab.js";

/** Shows the terminal in which the server runs the installer or the sign-in. */
export function SetupTerminal() {
  return <TerminalTab taskId={SETUP_TERMINAL_ID} />;
}
