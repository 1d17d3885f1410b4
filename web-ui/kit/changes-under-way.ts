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

/** Every change that the user has asked of the server passes here, however it is called. See `byItself` for the others. */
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
          // Whoever made the call says first what it means to them.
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

/** Tells of each change that failed. Returns the function that ends it. */
export const onFailedChange = failures.add;
