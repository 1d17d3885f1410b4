/*
 * Draws one saved text field for a path on this machine, and has the tools checked again after a
 * save.
 */
import { SavedField } from "../../kit/forms/saved-field.js";
import { checkToolsAgain } from "../../shell/check-tools.js";
import { textSetting } from "../../shell/saved-settings.js";
import type { ConfiguredPaneProps } from "../dialog/panes.js";

/** Sets where the connector to WordPress sites is on this machine. */
export default function RirorazServerField({ config }: ConfiguredPaneProps) {
  const path = textSetting(config, "rirorazServerPath");
  return (
    <SavedField
      label="riroraz server"
      hint="The riroraz MCP server's entry file. WordPress deploy sessions start it from here."
      placeholder="~/work/kelvaro/riroraz/mcp-server/dist/index.js"
      {...path}
      onSave={async (typed) => {
        // The save must finish first, or the check could still meet the old path. If the save
        // fails, the check is skipped. The check itself isn't awaited, so onSave doesn't wait for
        // it.
        await path.onSave(typed);
        void checkToolsAgain();
      }}
    />
  );
}
