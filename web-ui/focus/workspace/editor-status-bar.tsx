/*
 * Draws the bar with the state of the open text file: language, caret, line endings, read-only
 * reason, formatter and whether it is saved. Nearly all of it comes from the buffer passed in, and
 * changes go back through callbacks. The formatter part is different: it asks the server which
 * formatter applies to the path, and both of its actions invalidate that query when they are done,
 * so the button redraws from the new answer.
 */
import { skipToken } from "@tanstack/react-query";
import { useState } from "react";
import { classNames } from "../../kit/class-names.js";
import { confirmDialog } from "../../kit/dialog-queue.js";
import { errorSentence } from "../../kit/error-sentence.js";
import { rpc } from "../../kit/rpc.js";
import { showToast } from "../../kit/toast-store.js";
import { useAction } from "../../kit/use-action.js";
import { languageNames } from "../../shell/editor/languages.js";
import { pageCache } from "../../shell/page-cache.js";
import type { Caret } from "../editor/selection-lines.js";
import type { TextBuffer } from "./buffers/file-buffer.js";
import { QuickOpenDialog } from "./quick-open-dialog.js";

/**
 * Stands for a null language in both directions: it is shown when the buffer has no language, and
 * picking it in the dialog is turned back into null. It must therefore differ from all the real
 * language names.
 */
const PLAIN_TEXT = "Plain text";
/**
 * For 30 seconds a cached answer counts as fresh, so going back to a file within that time sends
 * no new request. An invalidation after an action overrides this.
 */
const FORMATTER_FRESH_MS = 30_000;

/**
 * The keys are the values that the buffer's `readOnly` can have. A falsy `readOnly` means the file
 * can be edited, and only then is the formatter shown.
 */
const readOnlyTexts = {
  large: "Read-only: larger than 2 MB",
  encoding: "Read-only: not UTF-8",
  mixed: "Read-only: mixed CRLF and LF line endings",
};

/**
 * The path and the buffer can be null independently of each other. Without a buffer the bar is
 * empty; with a buffer but no path only the formatter part is left out.
 */
interface EditorStatusBarProps {
  sessionId: string;
  path: string | null;
  buffer: TextBuffer | null;
  cursor: Caret | null;
  onLanguage: (name: string | null) => void;
  onFormatApproved: () => void;
}

export function EditorStatusBar(props: EditorStatusBarProps) {
  const { sessionId, path, buffer, cursor, onLanguage, onFormatApproved } = props;
  // The picker is rendered outside the block that needs a buffer, so a buffer that becomes null
  // doesn't close it.
  const [isPicking, setPicking] = useState(false);
  return (
    <footer className="flex h-6 shrink-0 items-center gap-3 overflow-hidden border-t border-hairline bg-surface-1 px-3 text-label text-muted">
      {buffer && (
        <>
          <button
            type="button"
            title="Change the language"
            onClick={() => setPicking(true)}
            className="focus-inset shrink-0 hover:text-ink"
          >
            {buffer.language ?? PLAIN_TEXT}
            {buffer.languageSource !== "override" && " (auto)"} ▾
          </button>
          {cursor && (
            <span className="digits shrink-0">
              Ln {cursor.line}, Col {cursor.col}
            </span>
          )}
          <span>{buffer.eol.toUpperCase()}</span>
          {buffer.readOnly && <span className="shrink-0 text-warn">{readOnlyTexts[buffer.readOnly]}</span>}
          <span className="flex-1" />
          {buffer.formatError && (
            <span title={buffer.formatError} className="truncate text-warn">
              Not formatted: {buffer.formatError}
            </span>
          )}
          {path !== null && !buffer.readOnly && (
            <Formatter
              sessionId={sessionId}
              path={path}
              approval={buffer.formatApproval}
              onApproved={onFormatApproved}
            />
          )}
          <span className="shrink-0">{buffer.dirty ? "Unsaved" : "Saved"}</span>
        </>
      )}
      {isPicking && (
        <QuickOpenDialog
          placeholder="Language for this file"
          rank={rankLanguages}
          onPick={(name) => onLanguage(name === PLAIN_TEXT ? null : name)}
          onClose={() => setPicking(false)}
        />
      )}
    </footer>
  );
}

/**
 * Filters without sorting, so plain text stays first and the languages keep the order of their
 * list. An empty query matches everything, because each string contains the empty string. For
 * example, " TEXT " becomes "text", which is found in "plain text".
 */
function rankLanguages(query: string): string[] {
  const wanted = query.trim().toLowerCase();
  return [PLAIN_TEXT, ...languageNames].filter((name) => name.toLowerCase().includes(wanted));
}

interface FormatterProps {
  sessionId: string;
  path: string;
  /** The formatter that the last save wasn't allowed to run. Null if there is none. */
  approval: TextBuffer["formatApproval"];
  onApproved: () => void;
}

/** Shows what formats the file when it is saved, and asks the user to allow it. */
function Formatter({ sessionId, path, approval, onApproved }: FormatterProps) {
  // An empty path skips the request. Without retries a failed first request leaves `data`
  // undefined at once, and then the component renders nothing, even if an approval is waiting.
  const { data } = rpc.focus.files.formatterFor.useQuery(path ? { sessionId, path } : skipToken, {
    staleTime: FORMATTER_FRESH_MS,
    retry: false,
  });
  // Names the session but no path, because format on save is switched for the whole session and
  // the answers for its other files change too.
  const refresh = () => pageCache.focus.files.formatterFor.invalidate({ sessionId });
  const trust = useAction(rpc.focus.files.trustFormatter, {
    onDone: refresh,
    // `needed` is declared further down, but this callback only runs after a request has failed,
    // when the constant of that render has long been set.
    onFailed: (error) => showToast(`Could not allow ${needed?.name}: ${errorSentence(error)}`, "error"),
  });
  const setOn = useAction(rpc.focus.files.setFormatOnSave, {
    onDone: refresh,
    onFailed: (error) => showToast(`Could not change format on save: ${errorSentence(error)}`, "error"),
  });
  // Lets the question appear before any save was refused: the server's answer alone is enough,
  // provided that it names a formatter.
  const asked = data?.needsApproval && data.name ? { name: data.name, binary: data.binary ?? "" } : null;
  // A refusal by an actual save comes before the query's answer, which may be up to 30 seconds
  // old.
  const needed = approval ?? asked;
  if (needed) {
    // With format on save turned off nothing would run, so there is nothing to allow. This also
    // covers the time before the first answer arrives.
    if (!data?.enabled) return null;
    const { name, binary } = needed;
    const allow = async () => {
      const isAllowed = await confirmDialog(
        `Run ${binary} from this folder each time you save? It is a program that came with the folder, so allow it only for a project you trust. If it changes later, Focus asks again.`,
        { title: `Allow ${name}`, confirmLabel: `Allow ${name}` },
      );
      // Cancelling the dialog sends nothing, so the button stays and the user can decide later.
      // `onApproved` goes along with the request, not with the click.
      if (isAllowed) trust.run({ sessionId, path }, onApproved);
    };
    return (
      <button
        type="button"
        title={`Saving would run ${binary}, a program inside this folder. Click to decide.`}
        disabled={trust.isBusy}
        onClick={() => void allow()}
        className="focus-inset shrink-0 text-warn"
      >
        Allow {name}?
      </button>
    );
  }
  // Either no answer has arrived yet or no formatter applies to this file.
  if (!data?.name) return null;
  // The button sends the opposite of the current state: if `enabled` is true, a click sends `on:
  // false`, and after the refetch the name is struck through.
  const { name, enabled } = data;
  return (
    <button
      type="button"
      title={
        enabled
          ? `Saving runs ${name}. Click to turn it off for this session.`
          : `Click to run ${name} on save`
      }
      disabled={setOn.isBusy}
      onClick={() => setOn.run({ sessionId, on: !enabled })}
      className={classNames("focus-inset shrink-0 hover:text-ink", !enabled && "line-through")}
    >
      {name} on save
    </button>
  );
}
