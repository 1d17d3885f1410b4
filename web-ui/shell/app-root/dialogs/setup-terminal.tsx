import { SETUP_TERMINAL_ID } from "../../terminal/terminal-id.js";
import { TerminalTab } from "../../terminal/terminal-tab.js";

/** Shows the installer or the sign-in, which run in the server's terminal for them. */
export function SetupTerminal() {
  return <TerminalTab taskId={SETUP_TERMINAL_ID} />;
}
