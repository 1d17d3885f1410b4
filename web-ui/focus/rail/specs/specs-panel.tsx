/*
 * Lists the spec documents of a session's project, grouped by kind, and keeps the list fresh by
 * polling. The query result passes through the filter and is then split into sections in the order
 * of groupLabels. Clicking a row opens the document in the editor, while the small button on the
 * row passes a prompt about it to onSend. Only that button depends on the state of the session:
 * documents can be opened even when it isn't running.
 */
import { skipToken } from "@tanstack/react-query";
import { useState } from "react";
import type { FocusSession } from "../../../../common/records/focus-session.js";
import { Failure } from "../../../kit/failure.js";
import { Icon } from "../../../kit/icon.js";
import { IconButton } from "../../../kit/icon-button.js";
import { Input } from "../../../kit/input.js";
import { Spinner } from "../../../kit/loading.js";
import { useReadFailure } from "../../../kit/read-failure.js";
import { type RpcOutputs, rpc } from "../../../kit/rpc.js";
import { dayTimeText } from "../../../shell/dates.js";
import type { EditorAccess } from "../../editor/editor-access.js";
import { RailRow } from "../rail-row.js";

/**
 * Documents can change on disk while the panel is open, so the list is read again every 30
 * seconds.
 */
const POLL_MS = 30_000;
const NOTHING =
  "No spec documents: a CLAUDE.md, SPEC.md, docs/superpowers/specs, docs/plans, SYSTEM-DESIGN or .skerrow file would " +
  "show here.";

/**
 * Taken from the output of the call, so a change to its type shows up here when compiling.
 */
type SpecDoc = RpcOutputs["focus"]["files"]["specs"][number];

/**
 * The order of the keys is the order of the sections. The Record type demands a label for each
 * group, which matters because a document whose group has no entry here would not be drawn.
 */
const groupLabels: Record<SpecDoc["group"], string> = {
  instructions: "Instructions",
  specs: "Specs",
  plans: "Plans",
  design: "System design",
  memory: "Memory",
};

interface SpecsPanelProps {
  session: FocusSession;
  running: boolean;
  editor: EditorAccess;
  onSend: (text: string) => void;
}

export function SpecsPanel({ session, running, editor, onSend }: SpecsPanelProps) {
  const { id: sessionId, workingProjectDir, runtime } = session;
  const [filter, setFilter] = useState("");
  // The request names only the session. The directory merely decides whether to ask at all, and
  // skipToken keeps both the first request and the polling from starting without one.
  const specs = rpc.focus.files.specs.useQuery(workingProjectDir ? { sessionId } : skipToken, {
    refetchInterval: POLL_MS,
    refetchOnWindowFocus: true,
  });
  const failure = useReadFailure(specs);
  // Must stay below the hooks, which have to run in the same order on each render.
  if (!workingProjectDir) {
    return (
      <p className="px-3 py-4 text-muted">
        Set a working project directory; its spec documents are listed from it.
      </p>
    );
  }
  const wanted = filter.trim().toLowerCase();
  // Undefined until the first data arrives, so the spinner and the message about an empty list
  // never show together. An empty filter keeps all documents.
  const docs = specs.data?.filter(({ path, title }) =>
    [path, title].some((text) => text.toLowerCase().includes(wanted)),
  );
  const idle = running ? null : "Session is not running";
  // For a local session this reason wins even if it is also not running, since starting it would
  // not help.
  const obstacle = runtime === "local" ? "Local sessions have no terminal" : idle;
  return (
    <>
      <div className="flex items-center gap-2 border-b border-hairline p-3">
        <Input
          aria-label="Filter documents"
          placeholder="Filter documents…"
          value={filter}
          onChange={(event) => setFilter(event.target.value)}
        />
        <IconButton label="Look again" size="sm" onClick={() => void specs.refetch()}>
          <Icon name="refresh" />
        </IconButton>
      </div>
      <Failure className="px-3 py-4">{failure}</Failure>
      {!docs && !failure && <Spinner className="m-4" />}
      {docs?.length === 0 && (
        <p className="px-3 py-4 text-muted">{wanted ? "No document matches the filter." : NOTHING}</p>
      )}
      {Object.entries(groupLabels).map(([group, label]) => {
        // While nothing is loaded this is an empty list, so no section appears yet. The number in
        // the heading counts the documents left after filtering.
        const own = docs?.filter((doc) => doc.group === group) ?? [];
        // Leaves out the heading of a group without documents, for example when the filter removed
        // them all.
        if (own.length === 0) return null;
        return (
          <section key={group}>
            <h4 className="px-3 pt-3 pb-1 text-label font-semibold text-muted">
              {label} ({own.length})
            </h4>
            <ul>
              {own.map(({ path, title, updatedAt }) => (
                <RailRow
                  key={path}
                  main={{
                    title: `${path}\nChanged ${dayTimeText(updatedAt)}`,
                    onClick: () => editor.openAt(path, 1),
                  }}
                  actions={
                    <IconButton
                      label={`Send ${path} to Claude`}
                      size="sm"
                      obstacle={obstacle}
                      onClick={() =>
                        onSend(
                          `Read ${path} before you continue; it is a spec for this work, and what it says takes precedence over guesses.`,
                        )
                      }
                    >
                      <Icon name="send" />
                    </IconButton>
                  }
                >
                  <span className="block truncate">{title}</span>
                  <span className="block truncate font-mono text-label text-faint">{path}</span>
                </RailRow>
              ))}
            </ul>
          </section>
        );
      })}
    </>
  );
}
