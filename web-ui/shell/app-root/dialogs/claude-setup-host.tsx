import { useState } from "react";
import { rpc } from "../../../kit/rpc.js";
import { ClaudeSetupDialog } from "../screens.js";

/**
 * Opens the setup by itself if Claude Code isn't installed or signed in. Once the user closes it, it stays closed until
 * the page is loaded again.
 */
export function ClaudeSetupHost() {
  const status = rpc.claudeSetup.status.useQuery().data;
  const [state, setState] = useState<"unneeded" | "open" | "hidden">("unneeded");
  if (state === "unneeded" && status && !(status.installed && status.loggedIn)) setState("open");
  return state === "open" && <ClaudeSetupDialog onClose={() => setState("hidden")} />;
}
