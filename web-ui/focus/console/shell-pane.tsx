import { useEffect } from "react";
import { classNames } from "../../kit/class-names.js";
import { Failure } from "../../kit/failure.js";
import { useKeptState } from "../../shell/kept-state.js";
import { Waiting } from "../../shell/on-demand.js";
import { TerminalTab } from "../../shell/terminal/terminal-tab.js";
import type { SessionShells } from "./session-shells.js";

/**
 * The terminals of all shells. Only the selected one is visible. The others stay mounted, so that they keep their size
 * and their text.
 */
export function ShellPane({ shells, isShown }: { shells: SessionShells; isShown: boolean }) {
  const { tabs, selected, terminals, failures, isKnown, starting, wanted } = useKeptState(
    shells,
    (state) => state,
  );
  const failure = failures[selected];
  // biome-ignore lint/correctness/useExhaustiveDependencies: runs after each change that can make a start possible.
  useEffect(() => {
    if (isShown) shells.ensure();
  }, [shells, isShown, selected, terminals, failure, isKnown, starting]);
  return (
    <>
      {tabs.map((n) => {
        const terminal = terminals[n];
        return (
          terminal && (
            <div key={terminal} className={classNames("min-h-0 flex-1", n === selected ? "flex" : "hidden")}>
              <TerminalTab
                taskId={terminal}
                takesFocus={n === wanted}
                onIdleKey={() => void shells.start(n)}
              />
            </div>
          )
        );
      })}
      {!terminals[selected] &&
        (failure ? <Failure className="m-auto p-6 text-center">{failure}</Failure> : <Waiting />)}
    </>
  );
}
