import type { UseQueryResult } from "@tanstack/react-query";
import type { ReactNode } from "react";
import { Button } from "../kit/button.js";
import { errorSentence } from "../kit/error-sentence.js";
import { Spinner } from "../kit/loading.js";
import { useReadFailure } from "../kit/read-failure.js";
import { TextWithSettingsPaths } from "../kit/text-with-settings-paths.js";
import { Delayed } from "./on-demand.js";
import { refusalCode } from "./refusal.js";

/** The server's message if there is no team cloud, which has the brain. */
const NO_BRAIN = "The brain is not connected.";

interface ReadStateProps<Data> {
  query: Pick<UseQueryResult<Data, unknown>, "data" | "status" | "error" | "errorUpdateCount" | "refetch">;
  /** Shown next to the spinner. */
  waiting?: string;
  /** Adds to the server's message what couldn't be loaded. */
  failure?: (sentence: string) => string;
  /** Loads other data again that failed for the same reason. */
  onRetry?: (() => void) | undefined;
  children: (data: Data) => ReactNode;
}

/**
 * Shows data once it is loaded. Before that, shows a spinner, or after a failure its reason with "Try again". Missing
 * data must not look empty, otherwise the user might save over it. If loading fails later, the older data stays
 * visible.
 */
export function ReadState<Data>({ query, waiting, failure, onRetry, children }: ReadStateProps<Data>) {
  const reason = useReadFailure(query);
  const { data, error, refetch } = query;
  if (reason && data === undefined && isNotSetUp(error))
    return (
      <p className="text-muted">
        <TextWithSettingsPaths>
          {reason === NO_BRAIN ? `${NO_BRAIN} Enable it in Settings → Connections → Voxbury.` : reason}
        </TextWithSettingsPaths>
      </p>
    );
  return (
    <>
      {reason && (
        <div role="alert" className="flex flex-wrap items-center gap-x-3 gap-y-1">
          <p className="text-blocked wrap-anywhere">
            <TextWithSettingsPaths>{failure?.(reason) ?? reason}</TextWithSettingsPaths>
          </p>
          <Button
            type="button"
            size="sm"
            onClick={() => {
              onRetry?.();
              void refetch();
            }}
          >
            Try again
          </Button>
        </div>
      )}
      {data === undefined ? !reason && <Waiting text={waiting} /> : children(data)}
    </>
  );
}

/**
 * Whether the data is only missing because the user has no team cloud, like most users. Then nothing has failed, and
 * trying again wouldn't help.
 */
function isNotSetUp(error: unknown): boolean {
  return refusalCode(error) === "PRECONDITION_FAILED" || errorSentence(error) === NO_BRAIN;
}

function Waiting({ text }: { text: string | undefined }) {
  return (
    // The line has its full height from the start, so that the content doesn't move when the spinner appears.
    <p className="flex min-h-8 items-center gap-2 text-muted">
      <Delayed>
        <Spinner /> {text}
      </Delayed>
    </p>
  );
}
