/*
 * Sends copied or selected text to the server as a clip of the session, for as long as the
 * component that calls the hook is mounted. Copy and cut events of the document and the selections
 * of the session's terminals all end in one capture function, which filters them.
 */
import { useEffect } from "react";
import { MAX_SHELLS } from "../../../common/records/focus-session.js";
import { byItself, server } from "../../kit/rpc.js";
import { isCopyableText } from "../../shell/terminal/copied-text.js";
import {
  registerTerminalSelection,
  unregisterTerminalSelection,
} from "../../shell/terminal/selection-registry.js";
import { focusAgentId, focusShellId } from "../../shell/terminal/terminal-id.js";
import { keepSession } from "./session-cache.js";

/** Adds what the user copies on the session's page, or selects in its terminals, to the session's clips. */
export function useClipCapture(sessionId: string): void {
  useEffect(() => {
    // Shared by all sources, so text that is selected in a terminal and then copied is added once.
    // Only the latest text is compared: A, B, A gives three clips.
    let last: string | null = null;
    const capture = (text: string) => {
      if (!isCopyableText(text) || text === last) return;
      last = text;
      server.focus.addClip.mutate({ sessionId, label: "", text }, byItself).then(keepSession, () => {
        // The user has copied the text anyway, so the missing clip doesn't matter.
      });
    };
    const onCopy = ({ clipboardData }: ClipboardEvent) =>
      capture(clipboardData?.getData("text/plain") || String(document.getSelection() ?? ""));

    // Registers every possible shell up front, numbered from 1 to MAX_SHELLS, so one that is
    // opened later is covered too.
    const shells = Array.from({ length: MAX_SHELLS }, (_, at) => focusShellId(sessionId, at + 1));
    const terminals = [focusAgentId(sessionId), ...shells];
    for (const terminal of terminals) registerTerminalSelection(terminal, capture);
    document.addEventListener("copy", onCopy);
    document.addEventListener("cut", onCopy);
    // Must undo each registration with the same ids and the same listener, or text would still go
    // to the previous session.
    return () => {
      for (const terminal of terminals) unregisterTerminalSelection(terminal);
      document.removeEventListener("copy", onCopy);
      document.removeEventListener("cut", onCopy);
    };
  }, [sessionId]);
}
