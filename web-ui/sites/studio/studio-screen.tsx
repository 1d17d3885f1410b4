/*
 * Places the editor's frame under a toolbar, with an optional Drive folder, an export bar and a
 * failure message that can be dismissed. Two hooks do the work and depend on each other:
 * `useEditor` turns messages from the frame into callbacks, which pass exports to
 * `useStudioExport`, and that hook sends its results back through the editor's `post`. Both report
 * to one failure state, so a newer failure replaces the one on screen.
 */
import { useState } from "react";
import { Button } from "../../kit/button.js";
import { errorSentence } from "../../kit/error-sentence.js";
import { Failure } from "../../kit/failure.js";
import { IconButton } from "../../kit/icon-button.js";
import { longCall, server } from "../../kit/rpc.js";
import { TextWithSettingsPaths } from "../../kit/text-with-settings-paths.js";
import { type DriveFile, DriveFolder } from "../../shell/pickers/drive-folder.js";
import { ExportBar } from "./export-bar.js";
import type { StudioHostProps } from "./studio-host.js";
import { useEditor } from "./use-editor.js";
import { useStudioExport } from "./use-studio-export.js";

/**
 * `StudioHost` renders this screen with `base` as its key. Another address therefore mounts a new
 * screen, with fresh state and a fresh frame.
 */
interface StudioScreenProps extends StudioHostProps {
  /** The studio's address. */
  base: string;
  /** Whether the user runs the studio and has entered its address in the settings. */
  isOwn: boolean;
}

export function StudioScreen({ base, isOwn, openDesignId, onDesignOpened }: StudioScreenProps) {
  const address = `${base}/editor/?host=1`;
  const [failure, setFailure] = useState<string | null>(null);
  const [isDriveOpen, setDriveOpen] = useState(false);
  // These callbacks use `exports` and `syncDesigns`, which are declared further down. That works
  // because the hook calls them from effects and message events, after the render has finished.
  // Calling one during the render would throw.
  const editor = useEditor({
    origin: new URL(address).origin,
    requested: openDesignId,
    onDesignShown(designId) {
      exports.follow(designId);
      onDesignOpened(designId);
    },
    onExported: (exported) => exports.take(exported),
    onRepublish: (designId) => exports.republish(designId),
    onSync: () => void syncDesigns(),
    onFailed: setFailure,
  });
  const { frame, starts, post } = editor;
  // This needs `design` and `post` from the editor, so it must come after `useEditor`.
  const exports = useStudioExport(editor, setFailure);

  // A rejected request is turned into the same shape as a refusal by the server. Either way the
  // editor gets a "host:designsSynced" reply, and the caller can ignore the promise.
  const syncDesigns = async () => {
    const answer = await server.dnaGit.sync
      .mutate(undefined, longCall)
      .catch((error: unknown) => ({ ok: false as const, message: errorSentence(error) }));
    post("host:designsSynced", answer.ok ? { ok: true } : { ok: false, message: answer.message });
  };
  // The server reads the file and returns it as a data URL, so the editor needs no access to
  // Drive. If the read fails, nothing is posted and the returned promise rejects.
  const addPicture = async ({ id, name, mimeType }: DriveFile) => {
    const { dataUrl } = await server.drive.image.mutate({ id, name, mimeType }, longCall);
    post("host:addAsset", { name, dataUrl });
  };

  return (
    <div className="flex min-h-0 flex-1 flex-col">
      <div className="flex shrink-0 flex-wrap items-center gap-3 border-b border-hairline bg-surface-1 px-3 py-1.5">
        <Button
          type="button"
          size="sm"
          aria-expanded={isDriveOpen}
          title="Add pictures from a client's shared Drive folder to the studio library"
          onClick={() => setDriveOpen(!isDriveOpen)}
        >
          Add from Drive
        </Button>
        {isOwn && (
          <p className="min-w-0 text-muted wrap-anywhere">
            <TextWithSettingsPaths>
              {`Studio from ${base}, set in Settings → Connections → Fennick; clear it to use the studio built into this app.`}
            </TextWithSettingsPaths>
          </p>
        )}
      </div>
      {isDriveOpen && (
        <DriveFolder
          take="images"
          onPick={addPicture}
          onClose={() => setDriveOpen(false)}
          className="shrink-0 border-b border-hairline bg-surface-1 p-3"
        />
      )}
      {(exports.exported || exports.published) && (
        <ExportBar
          {...exports}
          onPublish={() => exports.exported && exports.publish(exports.exported)}
          onDismiss={exports.dismiss}
          starts={starts}
          post={post}
          setFailure={setFailure}
        />
      )}
      <div className="relative min-h-0 flex-1">
        <iframe ref={frame} title="Fennick editor" src={address} className="size-full border-0 bg-bg" />
        {failure && (
          <div className="absolute inset-x-3 bottom-3 flex max-h-40 w-fit max-w-xl items-start gap-2 overflow-y-auto rounded-card border border-hairline-strong bg-elev py-2 pr-2 pl-3 shadow-float">
            <Failure className="min-w-0">{failure}</Failure>
            <IconButton label="Dismiss" size="xs" className="sticky top-0" onClick={() => setFailure(null)}>
              ×
            </IconButton>
          </div>
        )}
      </div>
    </div>
  );
}
