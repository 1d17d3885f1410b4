/*
 * Shows a dialog that previews what sharing a session as a team template would send, and shares it
 * on confirmation. The preview query feeds both the body and the button, so nothing can be shared
 * before the preview has arrived. After sharing, a toast reports the result and the template lists
 * are refreshed. McpServerList is exported because the team's list shows servers in the same way
 * before a template is used.
 */
import { Button } from "../../kit/button.js";
import { Failure } from "../../kit/failure.js";
import { Spinner } from "../../kit/loading.js";
import { Modal } from "../../kit/modal.js";
import { useReadFailure } from "../../kit/read-failure.js";
import { rpc } from "../../kit/rpc.js";
import { showToast } from "../../kit/toast-store.js";
import { useAction } from "../../kit/use-action.js";
import { refreshTemplates } from "./session-list.js";

interface ShareTemplateDialogProps {
  sessionId: string;
  /**
   * May be empty; the title then says "this template".
   */
  name: string;
  onClose: () => void;
}

export function ShareTemplateDialog({ sessionId, name, onClose }: ShareTemplateDialogProps) {
  // Don't use the cache, because the dialog must show exactly what would leave this computer.
  const preview = rpc.focus.sharedTemplates.preview.useQuery({ sessionId }, { gcTime: 0 });
  // Undefined until the preview arrives. Its `update` flag switches the button and the toast from
  // sharing to updating.
  const { data } = preview;
  const share = useAction(rpc.focus.sharedTemplates.share, {
    onDone: async () => {
      showToast(data?.update ? "Updated the team's copy" : "Shared with your team", "success");
      await refreshTemplates();
    },
  });
  // The JSX below calls the hook useReadFailure, so that call must stay outside the conditional
  // parts and no early return may come before it.
  return (
    <Modal
      open
      title={`Share ${name || "this template"} with your team?`}
      isBusy={share.isBusy}
      onClose={onClose}
      footer={
        <Button
          type="button"
          variant="primary"
          disabled={!data || share.isBusy}
          onClick={() => share.run({ sessionId }, onClose)}
        >
          {data?.update ? "Update the team's copy" : "Share with team"}
        </Button>
      }
    >
      <div className="flex flex-col gap-3">
        {preview.isPending && <Spinner />}
        <Failure>{useReadFailure(preview)}</Failure>
        {data && (
          <>
            <p>Everyone in your organization can use it. Project: {data.project?.name ?? "any folder"}.</p>
            {data.mcp.length > 0 && (
              <div>
                <p>MCP servers, as sent. Check no address or command holds a secret:</p>
                <McpServerList servers={data.mcp} />
              </div>
            )}
            {data.removed.length > 0 && (
              <div>
                <p>Left out:</p>
                <ul className="list-disc pl-5 text-muted">
                  {data.removed.map((sentence) => (
                    <li key={sentence}>{sentence}</li>
                  ))}
                </ul>
              </div>
            )}
            <p className="text-muted">Text you wrote (context, prompts, notes) is shared as written.</p>
          </>
        )}
      </div>
    </Modal>
  );
}

/**
 * Uses the name as the React key, so names must be unique within one list. Long commands may break
 * anywhere instead of widening the dialog.
 */
export function McpServerList({ servers }: { servers: readonly { name: string; run: string }[] }) {
  return (
    <ul className="mt-1 flex flex-col gap-1">
      {servers.map(({ name, run }) => (
        <li key={name} className="wrap-anywhere">
          {name} <code className="font-mono text-label text-muted">{run}</code>
        </li>
      ))}
    </ul>
  );
}
