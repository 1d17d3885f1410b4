/*
 * Shows each test run of a chip with its request, its summary and the files that it produced. The
 * runs come from the caller, but each file is fetched by a `ResultFile` of its own when the viewer
 * expands it.
 */
import { skipToken } from "@tanstack/react-query";
import { useState } from "react";
import { FilePreview } from "../../kit/file-preview.js";
import { cloudRead, type RpcOutputs, rpc } from "../../kit/rpc.js";
import { ReadState } from "../../shell/read-state.js";

/**
 * Derived from the server's answer, so a change to that answer shows up here as a type error.
 */
type TestRun = RpcOutputs["capabilities"]["testRuns"]["runs"][number];

/** The author's test runs with their results. */
export function TestRuns({ id, runs }: { id: string; runs: readonly TestRun[] }) {
  if (runs.length === 0) return <p className="text-muted">No test runs.</p>;
  return runs.map((run) => (
    <div key={run.id} className="flex min-w-0 flex-col gap-2 rounded-control border border-hairline p-3">
      <h5 className="text-label font-medium text-muted">Request</h5>
      <p className="whitespace-pre-line wrap-anywhere">{run.request}</p>
      <h5 className="text-label font-medium text-muted">Summary</h5>
      <p className="whitespace-pre-line wrap-anywhere">{run.summary}</p>
      {run.files.map(({ path }, n) => (
        <ResultFile key={path} id={id} runId={run.id} n={n} path={path} />
      ))}
    </div>
  ));
}

interface ResultFileProps {
  id: string;
  runId: string;
  /**
   * The position of the file in `run.files`, counted from 0. It tells the server which file to
   * return, so the list must not be sorted or filtered before it is mapped.
   */
  n: number;
  path: string;
}

/** Loads the file only when it is opened, because the files of a run can have 20 MB. */
function ResultFile({ id, runId, n, path }: ResultFileProps) {
  // Follows the toggle event of the `details` element, so the browser opens and closes it and this
  // state only mirrors that.
  const [isOpen, setOpen] = useState(false);
  // While closed, `skipToken` keeps the query from running. Opening the second file of a run asks
  // for `n` 1.
  const file = rpc.capabilities.testRunFile.useQuery(isOpen ? { id, runId, n } : skipToken, cloudRead);
  return (
    <details onToggle={({ currentTarget }) => setOpen(currentTarget.open)}>
      <summary className="w-fit cursor-pointer font-mono text-label text-muted wrap-anywhere">{path}</summary>
      <div className="flex flex-col pt-2">
        {isOpen && <ReadState query={file}>{(result) => <FilePreview file={result} />}</ReadState>}
      </div>
    </details>
  );
}
