import type { UseQueryResult } from "@tanstack/react-query";
import type { ReactNode } from "react";
import { Button } from "../kit/button.js";
import { errorSentence } from "../kit/error-sentence.js";
import { Spinner } from "../kit/loading.js";
import { useReadFailure } from "../kit/read-failure.js";
import { TextWithPlaces } from "../kit/text-with-places.js";
import { Delayed } from "./on-demand.js";
import { refusalCode } from "./refusal.js";

interface ReadStateProps<Data> {
  query: Pick<UseQueryResult<Data, unknown>, "data" | "status" | "error" | "errorUpdateCount" | "refetch">;
  /** Beside the spinner. */
  waiting?: string;
  /** Puts the server's sentence into one that says what could not be read. */
  failure?: (sentence: string) => string;
  /** Reads what else could not be read for the same reason. */
  onRetry?: (() => void) | undefined;
  children: (data: Data) => ReactNode;
}

/**
 * Draws what was read. What is loading or could not be read must not look empty: somebody would save over it. So
 * until then a spinner stands here, after a failure its sentence and "Try again"; older data stays.
 */
export function ReadState<Data>({ query, waiting, failure, onRetry, children }: ReadStateProps<Data>) {
  const reason = useReadFailure(query);
  const { data, error, refetch } = query;
  if (reason && data === undefined && isNotSetUp(error))
    return (
      <p className="text-muted">
        <TextWithPlaces>{reason}</TextWithPlaces>
      </p>
    );
  return (
    <>
      {reason && (
        <div role="alert" className="flex flex-wrap items-center gap-x-3 gap-y-1">
          <p className="text-blocked wrap-anywhere">
            <TextWithPlaces>{failure?.(reason) ?? reason}</TextWithPlaces>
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

/** Most people have no team cloud: for them nothing has failed, and trying again would not help. */
function isNotSetUp(error: unknown): boolean {
  return (
    refusalCode(error) === "PRECONDITION_FAILED" || errorSentence(error) === "The brain is not connected."
  );
}

function Waiting({ text }: { text: string | undefined }) {
  return (
    // Keeps its place from the start, so that the spinner moves nothing.
    <p className="flex min-h-8 items-center gap-2 text-muted">
      <Delayed>
        <Spinner /> {text}
      </Delayed>
    </p>
  );
}
