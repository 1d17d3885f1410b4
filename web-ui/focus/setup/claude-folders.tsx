import type { FocusSession } from "../../../common/records/focus-session.js";
import { Field } from "../../kit/field.js";
import { useSavedText } from "../../kit/forms/saved-field.js";
import { rpc } from "../../kit/rpc.js";
import { Switch } from "../../kit/switch.js";
import { SavedDirPicker } from "../../shell/pickers/dir-picker.js";
import { saveConfig } from "../../shell/save-config.js";
import { sendOnClose } from "../../shell/send-on-close.js";
import { chooseSetup } from "../session/setup-changes.js";
import { keptText, useSetupText } from "./typed-texts.js";

/** Lets the user choose the folders that Claude's own settings come from, and whether Claude asks for permission. */
export function ClaudeFolders({ session }: { session: FocusSession }) {
  const { id, dangerouslySkipPermissions } = session;
  const global = useGlobalFolder(id);
  const own = useSetupText(session, "claudeWorkingBaseDir");
  return (
    <>
      <Field
        label="Global claude directory"
        error={global.error}
        help="The app-wide Claude home, shared with Boards. Its CLAUDE.md and .claude config are inherited by every spawned session unless overridden below."
      >
        <SavedDirPicker label="Global claude directory" text={global} />
      </Field>
      <Field
        label="Working claude directory"
        error={own.error}
        help="Overrides the global Claude home for just this session. Leave blank to inherit the global directory above."
      >
        <SavedDirPicker label="Working claude directory" text={own} />
      </Field>
      <Switch
        label="Skip permissions"
        help="Spawns Claude with --dangerously-skip-permissions so it never pauses to ask before running tools. Side chats inherit this. Use only in trusted directories."
        checked={dangerouslySkipPermissions}
        onChange={(isOn) => chooseSetup(id, { dangerouslySkipPermissions: isOn })}
      />
    </>
  );
}

/**
 * Returns the text in the global folder's field. The folder belongs to no session, but each start reads it. So starting
 * this session waits until the folder is saved.
 */
function useGlobalFolder(sessionId: string) {
  const stored = rpc.config.get.useQuery().data?.claudeBaseDir ?? "";
  const text = keptText(sessionId, "claudeBaseDir", {
    sendLast: (path) => sendOnClose("config", "set", { key: "claudeBaseDir", value: path || undefined }),
  });
  return useSavedText(stored, (path) => saveConfig("claudeBaseDir", path || undefined), text);
}
