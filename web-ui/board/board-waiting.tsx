import { Button } from "../kit/button.js";
import { Skeleton } from "../kit/loading.js";
import { rpc } from "../kit/rpc.js";
import { TextWithSettingsPaths } from "../kit/text-with-settings-paths.js";
import { Delayed } from "../shell/on-demand.js";
import { offlineAdvice } from "./offline-advice.js";

/**
 * Shown instead of a board that hasn't been read yet or can't be read. The polls continue, so the board appears as soon
 * as one succeeds.
 */
export function BoardWaiting({ failure }: { failure: string | null }) {
  const cache = rpc.useUtils();
  if (failure) {
    return (
      <div role="alert" className="flex flex-1 flex-col items-center justify-center gap-3 p-6 text-center">
        <p className="max-w-prose wrap-anywhere">
          <TextWithSettingsPaths>{failure + offlineAdvice(failure)}</TextWithSettingsPaths>
        </p>
        <Button type="button" size="sm" onClick={() => void cache.board.invalidate()}>
          Try again
        </Button>
      </div>
    );
  }
  return (
    <div role="status" aria-label="Loading" className="flex flex-1 gap-3 overflow-hidden px-4 pt-15">
      <Delayed>
        {["first", "second", "third"].map((column) => (
          <div key={column} className="flex max-w-md min-w-56 flex-1 flex-col gap-2">
            <Skeleton className="mb-2 h-6 w-32" />
            <Skeleton className="h-28 rounded-card!" />
            <Skeleton className="h-28 rounded-card!" />
            <Skeleton className="h-28 rounded-card!" />
          </div>
        ))}
      </Delayed>
    </div>
  );
}
