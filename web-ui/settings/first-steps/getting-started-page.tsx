/*
 * Shows the first steps for setting up the program, short tours, and a button to put it all off.
 * The configuration comes in as a prop and the project list is read here; firstSteps turns both
 * into the steps that Checklist displays. Only the checklist waits for the project list, so the
 * tours and the button can be used at once. The page stores nothing about finished steps, because
 * they are worked out again from the current data.
 */
import { Button } from "../../kit/button.js";
import { classNames } from "../../kit/class-names.js";
import { Failure } from "../../kit/failure.js";
import { useSavedChoice } from "../../kit/forms/saved-choice.js";
import { Icon } from "../../kit/icon.js";
import { rpc } from "../../kit/rpc.js";
import { openSettingsPath } from "../../kit/text-with-settings-paths.js";
import { useIsShown } from "../../kit/use-is-shown.js";
import { keychainReadError } from "../../shell/machine-texts.js";
import { ReadState } from "../../shell/read-state.js";
import type { ConfiguredPaneProps } from "../dialog/panes.js";
import { type FirstStep, firstSteps } from "./items.js";
import { LearnHowThisWorks } from "./learn-how-this-works.js";

/** Helps a user who has no projects yet to set up the program. */
export default function GettingStartedPage({ config, save, close }: ConfiguredPaneProps) {
  const projects = rpc.project.list.useQuery();
  // Asked only after saving, because the user may have left the page in the meantime, and close
  // would then act on whatever is open by that time.
  const isShown = useIsShown();
  const dismissal = useSavedChoice(async () => {
    // If saving fails, the rest is skipped: the page stays open and the error appears next to the
    // button.
    await save("getStartedDismissed", true);
    if (isShown()) close();
  });
  return (
    <div className="flex flex-col gap-7">
      <ReadState query={projects}>
        {(list) => (
          <Checklist
            steps={firstSteps(config, list.length)}
            isKeychainClosed={config.tokenStore === "unreadable"}
          />
        )}
      </ReadState>
      <LearnHowThisWorks />
      <div className="flex flex-wrap items-center justify-end gap-x-4 gap-y-2">
        <Failure>{dismissal.error}</Failure>
        <Button
          type="button"
          variant="ghost"
          disabled={dismissal.isSaving}
          onClick={() => dismissal.choose(undefined)}
        >
          Do later
        </Button>
      </div>
    </div>
  );
}

/**
 * Everything the list needs comes from the page, so it has no state that could differ from the
 * configuration.
 */
interface ChecklistProps {
  steps: readonly FirstStep[];
  /**
   * Whether the keychain can't be read. The token for the first step is then unknown, and a new one can't be stored.
   */
  isKeychainClosed: boolean;
}

/**
 * Each step ends in one of three things, checked in this order: "Done", the keychain error, or a
 * button that opens the step's settings. The error is only for the step with the key "cloud",
 * which must match the key in firstSteps. A finished step shows "Done" even if the keychain can't
 * be read.
 */
function Checklist({ steps, isKeychainClosed }: ChecklistProps) {
  // Counted from the same steps that are listed, so the numbers always fit the list. If two of
  // four steps are done, the text starts with "2 of 4 set up".
  const doneCount = steps.filter(({ isDone }) => isDone).length;
  return (
    <div>
      <p className="text-muted">
        {`${doneCount} of ${steps.length} set up. Finish these to get the most out of Plenara.`}
      </p>
      <ul className="mt-3 divide-y divide-hairline rounded-card border border-hairline">
        {steps.map(({ key, label, path, isDone }) => (
          <li key={key} className="flex min-h-12 flex-wrap items-center gap-x-3 gap-y-1.5 px-4 py-2">
            <span
              aria-hidden="true"
              className={classNames(
                "flex size-5 shrink-0 items-center justify-center rounded-pill border",
                isDone ? "border-done bg-done text-on-done" : "border-hairline-strong",
              )}
            >
              {isDone && <Icon name="check" className="size-3" />}
            </span>
            <span className={classNames("min-w-0 flex-[1_1_5rem]", isDone && "text-muted")}>{label}</span>
            {isDone ? (
              <span className="text-label text-muted">Done</span>
            ) : key === "cloud" && isKeychainClosed ? (
              <span className="max-w-[50%] text-right text-label text-warn">{keychainReadError}</span>
            ) : (
              <Button
                type="button"
                size="sm"
                className="ml-auto"
                aria-label={`Configure: ${label}`}
                onClick={() => openSettingsPath(path)}
              >
                Configure
              </Button>
            )}
          </li>
        ))}
      </ul>
    </div>
  );
}
