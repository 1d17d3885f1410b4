import {
  type ReactNode,
  type Ref,
  useEffect,
  useEffectEvent,
  useId,
  useImperativeHandle,
  useRef,
  useState,
} from "react";
import { classNames } from "../../kit/class-names.js";
import { Icon } from "../../kit/icon.js";
import { useHoldsFor } from "../use-holds-for.js";
import { terminalDebugLogger } from "./debug-log.js";
import { TERMINAL_COLORS } from "./emulator.js";
import { LiveTerminal } from "./live-terminal.js";
import type { KeyboardUse } from "./passing-by.js";
import { ReadAloudSwitch, useReadAloud } from "./read-aloud-switch.js";
import { focusTerminal, viewMark } from "./terminal-focus.js";
import type { TerminalState } from "./terminal-link.js";
import { MAX_HOLD_MS } from "./typed-text.js";
import { type UploadStatus, useTerminalUpload } from "./use-terminal-upload.js";

export interface TerminalHandle {
  /** Connects at once instead of at the next attempt. */
  connect(): void;
}

export interface TerminalViewProps {
  terminalId: string;
  fontSize: number;
  ref?: Ref<TerminalHandle>;
  /** Called with each copied text, unless it is blank or too long to keep. */
  onCopy?: (text: string) => void;
  onState?: (state: TerminalState) => void;
  /** Called when the user has typed, although no program is running that could receive it. */
  onIdleKey?: () => void;
  /** Whether the page keeps the keys that collapse its bottom panel and open its settings. Defaults to false. */
  leavesPageKeys?: boolean;
  /** Whether the terminal takes the focus when it is first shown. Defaults to true. */
  takesFocus?: boolean;
  cursorBlink?: boolean;
  /** The second line of the hint that shows while the user drags a file over the terminal. */
  dropDetails?: string;
  uploadedText?: (name: string) => ReactNode;
}

const debugLifecycle = terminalDebugLogger("terminal:lifecycle");
const debugFocus = terminalDebugLogger("terminal:focus");

/** Shows a terminal of the server. Another id removes it and creates a new one. */
export function TerminalView(props: TerminalViewProps) {
  const { terminalId, fontSize, leavesPageKeys = false, takesFocus = true, cursorBlink = true } = props;
  const hintId = useId();
  const element = useRef<HTMLDivElement>(null);
  const live = useRef<LiveTerminal>(null);
  const [isReadAloud, setReadAloud] = useReadAloud();
  const [keyboard, setKeyboard] = useState<KeyboardUse>("none");
  const [isInterrupted, setInterrupted] = useState(false);
  /** Whether the user has typed although no program is running in this terminal. */
  const [isUnheard, setUnheard] = useState(false);
  // Only reported after a while. Until then, the keys are kept for a program that is still starting.
  const isUnheardForLong = useHoldsFor(isUnheard, MAX_HOLD_MS);
  const files = useTerminalUpload(terminalId, (text) => live.current?.type(text));

  const onState = useEffectEvent((state: TerminalState) => {
    if (state.isAlive) setUnheard(false);
    props.onState?.(state);
  });
  const onCopy = useEffectEvent((text: string) => props.onCopy?.(text));
  const onIdleKey = useEffectEvent(() => (props.onIdleKey ? props.onIdleKey() : setUnheard(true)));
  const onKeyboard = useEffectEvent((use: KeyboardUse) => {
    setKeyboard(use);
    // Hides the notice when the user leaves the terminal, because they may be going to press "Resume". The program then
    // gets what they type.
    if (use === "none") setUnheard(false);
  });
  const onFile = useEffectEvent((file: File) => void files.upload(file));
  const focus = (occasion: string) => {
    debugFocus(occasion);
    focusTerminal(terminalId);
  };
  const onMounted = useEffectEvent(() => takesFocus && focus("initial mount focus"));
  const onReady = useEffectEvent(() => takesFocus && focus("readyObserver focus"));

  useEffect(() => {
    if (!element.current) return;
    debugLifecycle("mount effect start");
    const terminal = new LiveTerminal(element.current, {
      terminalId,
      fontSize,
      leavesPageKeys,
      onState,
      onCopy,
      onIdleKey,
      onFile,
      onReady,
      onKeyboard,
      onInterrupted: setInterrupted,
      hintId,
    });
    live.current = terminal;
    onMounted();
    return () => {
      debugLifecycle("cleanup");
      live.current = null;
      setInterrupted(false);
      terminal.dispose();
    };
  }, [terminalId, fontSize, leavesPageKeys, hintId]);
  useEffect(() => live.current?.setReadAloud(isReadAloud), [isReadAloud]);
  useEffect(() => live.current?.setBlinking(cursorBlink), [cursorBlink]);
  useImperativeHandle(props.ref, () => ({ connect: () => live.current?.connect() }), []);

  return (
    <section
      aria-label="Terminal"
      className="relative flex min-h-0 min-w-0 flex-1 flex-col"
      style={{ backgroundColor: TERMINAL_COLORS.background }}
      {...viewMark(terminalId)}
      {...files.dropHandlers}
    >
      <ReadAloudSwitch isOn={isReadAloud} onChange={setReadAloud} />
      {/* biome-ignore lint/a11y: the terminal inside has an input. This is only its margin. */}
      <div
        ref={element}
        onClick={() => focus("container click focus")}
        className="min-h-0 flex-1 overflow-hidden [&>.xterm]:p-2 [&_.xterm-viewport]:bg-transparent!"
      />
      <KeyboardMark id={hintId} use={keyboard} />
      {(isInterrupted || isUnheardForLong) && (
        <p role="alert" className="absolute inset-x-0 top-0 bg-elev px-2.5 py-1 text-label text-ink">
          {isInterrupted ? "Not connected." : "Not running."} What you type doesn't arrive.
        </p>
      )}
      {files.isOver && <DropHint details={props.dropDetails} />}
      <UploadNotice status={files.status} uploadedText={props.uploadedText} onDismiss={files.dismiss} />
    </section>
  );
}

/**
 * Shows that this terminal has the focus, in the colour of its cursor, which is visible in every palette. Users who
 * came by keyboard read how to continue.
 */
function KeyboardMark({ id, use }: { id: string; use: KeyboardUse }) {
  return (
    <div
      className={classNames(
        "@container pointer-events-none absolute inset-0 border-2",
        use === "none" && "invisible",
      )}
      style={{ borderColor: TERMINAL_COLORS.cursor }}
    >
      <p
        id={id}
        className={classNames(
          "absolute top-0 right-0 max-w-full rounded-bl-control bg-elev px-2.5 @max-2xl:px-1.5 py-1 text-label text-ink",
          use !== "passing" && "invisible",
        )}
      >
        Tab goes on.
        {/* In a narrow terminal, the card's drawers take the middle of the upper edge, and a second line could cover the agent's question. */}
        <span className="@max-2xl:sr-only"> Once you have typed, Ctrl+. does.</span>
      </p>
    </div>
  );
}

function DropHint({ details }: { details?: string }) {
  return (
    <div className="pointer-events-none absolute inset-2 flex flex-col items-center justify-center gap-1 rounded-card border-2 border-dashed border-accent bg-elev/90">
      <span className="text-title">Drop file to paste into Claude</span>
      {details && <span className="text-label text-muted">{details}</span>}
    </div>
  );
}

interface UploadNoticeProps {
  status: UploadStatus;
  uploadedText?: (name: string) => ReactNode;
  onDismiss: () => void;
}

function UploadNotice({ status, uploadedText, onDismiss }: UploadNoticeProps) {
  const text = uploadText(status, uploadedText);
  return (
    <output
      className={classNames(
        "absolute right-4 bottom-3 flex max-w-[80%] items-center gap-1.5 rounded-control border border-hairline bg-elev px-2.5 py-1.5 text-label shadow-float wrap-anywhere",
        status.state === "error" && "text-blocked",
        text === null && "sr-only",
      )}
    >
      {text}
      {status.state === "error" && (
        <button type="button" aria-label="Dismiss" title="Dismiss" onClick={onDismiss}>
          <Icon name="close" />
        </button>
      )}
    </output>
  );
}

function uploadText(status: UploadStatus, uploadedText: UploadNoticeProps["uploadedText"]): ReactNode {
  switch (status.state) {
    case "idle":
      return null;
    case "uploading":
      return `Uploading ${status.name}…`;
    case "ok":
      return uploadedText?.(status.name) ?? `Pasted ${status.name}`;
    case "error":
      return `Upload failed: ${status.message}`;
  }
}
