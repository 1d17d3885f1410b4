import { Badge } from "../../../kit/badge.js";
import { Failure } from "../../../kit/failure.js";
import { Icon } from "../../../kit/icon.js";
import { IconButton } from "../../../kit/icon-button.js";
import { Spinner } from "../../../kit/loading.js";
import { useReadFailure } from "../../../kit/read-failure.js";
import { rpc } from "../../../kit/rpc.js";
import type { EditorAccess } from "../../editor/editor-access.js";
import { FileIcon } from "../../explorer/file-icon.js";
import { fileNameOf } from "../../model/tab-keys.js";

const POLL_MS = 15_000;

/**
 * The keys are the tags and the values are Badge tones. With "as const", the values keep their
 * literal types instead of widening to string.
 */
const tones = { TODO: "accent", FIXME: "blocked", XXX: "warn", HACK: "review" } as const;

export function AddedTodosPanel({ sessionId, editor }: { sessionId: string; editor: EditorAccess }) {
  // By default, TanStack Query skips interval requests while the page is hidden, so the refetch on
  // focus can update the list when the user comes back, without waiting up to 15 seconds.
  const todos = rpc.focus.git.addedTodos.useQuery(
    { sessionId },
    { refetchInterval: POLL_MS, refetchOnWindowFocus: true },
  );
  const failure = useReadFailure(todos);
  // Until the first answer, data is undefined, so neither the empty text nor a row appears, and
  // the spinner shows unless the read has failed.
  return (
    <>
      <div className="flex items-center gap-2 border-b border-hairline p-3">
        <span className="mr-auto text-label text-muted">On lines added since the last commit</span>
        <IconButton label="Look again" size="sm" onClick={() => void todos.refetch()}>
          <Icon name="refresh" />
        </IconButton>
      </div>
      <Failure className="px-3 py-4">{failure}</Failure>
      {todos.isPending && !failure && <Spinner className="m-4" />}
      {todos.data?.length === 0 && (
        <p className="px-3 py-4 text-muted">No TODO, FIXME, XXX or HACK on added lines.</p>
      )}
      <ul>
        {todos.data?.map(({ path, line, tag, text }) => (
          <li key={`${path}:${line}`} className="border-b border-hairline last:border-b-0">
            <button
              type="button"
              title={`${path}:${line}`}
              onClick={() => editor.openAt(path, line)}
              className="focus-inset w-full px-3 py-2 text-left hover:bg-surface-2"
            >
              <span className="flex items-center gap-1.5">
                <FileIcon name={fileNameOf(path)} />
                <span className="min-w-0 flex-1 truncate">
                  {path}
                  <span className="text-muted">:{line}</span>
                </span>
                <Badge tone={tones[tag]}>{tag}</Badge>
              </span>
              <span className="block truncate font-mono text-label text-muted">{text}</span>
            </button>
          </li>
        ))}
      </ul>
    </>
  );
}
