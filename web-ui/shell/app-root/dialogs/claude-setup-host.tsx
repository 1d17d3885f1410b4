import { useState } from "react";
import { rpc } from "../../../kit/rpc.js";
import { ClaudeSetupDialog } from "../screens.js";

/** Opens the set-up by itself while the agent program is missing or not signed in. Hidden, it stays so until a reload. */
export function ClaudeSetupHost() {
  const status = rpc.claudeSetup.status.useQuery().data;
  const [state, setState] = useState<"unneeded" | "open" | "hidden">("unneeded");
  if (state === "unneeded" && status && !(status.installed && status.loggedIn)) setState("open");
  return state === "open" && <ClaudeSetupDialog onClose={() => setState("hidden")} />;
}
