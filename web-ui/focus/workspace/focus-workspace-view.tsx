import { type ReactNode, useEffect } from "react";
import { FolderTrustNotice } from "../../shell/cards/folder-trust-notice.js";
import { NotYet } from "../../shell/not-yet.js";
import { pageCache } from "../../shell/page-cache.js";
import { SplitPane } from "../console/split-pane.js";
import type { FocusLayout } from "../model/layout.js";
import { GatheredCalls } from "../session/gathered-calls.js";
import { onLiveEvent, useLiveFolder } from "../session/live-feed.js";
import type { WorkspaceSlot } from "./controller.js";

/** Where a review of the agent's work is sent. */
export type ReviewTarget = { kind: "main" } | { kind: "child"; childId: string; label: string };

export interface FocusWorkspaceViewProps {
  sessionId: string;
  /** Empty when none was chosen. */
  folder: string;
  layout: FocusLayout;
  onLayout: (change: Partial<FocusLayout>) => void;
  console: ReactNode;
  slot: WorkspaceSlot;
  /** An agent runs, and not a local model. */
  claudeRunning: boolean;
  reviewTarget: ReviewTarget;
}

const minimizedPanes = { none: "none", editor: "first", console: "second" } as const;

/** The folder's files beside the agent that works in it. */
export function FocusWorkspaceView(props: FocusWorkspaceViewProps) {
  const { sessionId, folder, layout, onLayout } = props;
  const { minimized } = layout;
  useLiveFolder(sessionId, folder);
  useFolderRefresh(sessionId);
  return (
    <div className="flex min-h-0 min-w-0 flex-1 flex-col">
      <FolderTrustNotice folder={folder} />
      <SplitPane
        orientation={layout.orientation}
        ratio={layout.ratio}
        onRatio={(ratio) => onLayout({ ratio })}
        first={<NotYet name="Editor" />}
        second={props.console}
        minimized={minimizedPanes[minimized]}
        restore={{
          label: minimized === "editor" ? "Editor" : "Console",
          onRestore: () => onLayout({ minimized: "none" }),
        }}
      />
    </div>
  );
}

/** What is on the page of the folder and its repository follows the disk. */
function useFolderRefresh(sessionId: string): void {
  useEffect(() => {
    const { files, git } = pageCache.focus;
    const readAnew = new GatheredCalls(() =>
      Promise.all(
        [files.listDir, git.status, git.changedSince, git.branchChanges].map((read) =>
          read.invalidate({ sessionId }),
        ),
      ),
    );
    const end = onLiveEvent(sessionId, ({ kind }) => {
      if (kind === "hello" || kind === "resync" || kind === "git" || kind === "fs") readAnew.call();
    });
    return () => {
      end();
      readAnew.stop();
    };
  }, [sessionId]);
}
