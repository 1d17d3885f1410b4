import type { TRPCLink } from "@trpc/client";
import { observable } from "@trpc/server/observable";
import { useSyncExternalStore } from "react";
import { Listeners } from "./listeners.js";
import type { PageRouter } from "./rpc-links.js";

let count = 0;
const counts = new Listeners();
const failures = new Listeners<[error: unknown]>();

function add(change: 1 | -1): void {
  count += change;
  counts.tell();
}

/**
 * Counts the changes that the server is working on, and reports failed ones to `onFailedChange`. All changes pass
 * through here. Those marked with `byItself` are ignored, because the user hasn't asked for them.
 */
export const watchChanges: TRPCLink<PageRouter> =
  () =>
  ({ op, next }) => {
    if (op.type !== "mutation" || op.context.isByItself === true) return next(op);
    return observable((observer) => {
      let isOpen = true;
      const end = () => {
        if (isOpen) add(-1);
        isOpen = false;
      };
      add(1);
      const call = next(op).subscribe({
        next: (value) => observer.next(value),
        complete: () => {
          end();
          observer.complete();
        },
        error: (error) => {
          end();
          // The caller handles the error first, because it knows what the error means to the user.
          observer.error(error);
          failures.tell(error);
        },
      });
      return () => {
        end();
        call.unsubscribe();
      };
    });
  };

export function useIsChanging(): boolean {
  return useSyncExternalStore(counts.add, () => count > 0);
}

/** Calls the listener with the error of every change that fails. Returns the function that removes it. */
export const onFailedChange = failures.add;
