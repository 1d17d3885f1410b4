/*
 * Lets the user switch how work is matched to the scope, between suggesting and flagging. The
 * choice is sent through `useScopeChange`, which also supplies the busy flag and the error shown
 * below the pills.
 */
import { useState } from "react";
import type { ScopeMatchMode } from "../../../common/records/scope.js";
import { HelpTip } from "../../kit/help-tip.js";
import { Pills } from "../../kit/pills.js";
import { server } from "../../kit/rpc.js";
import { ScopeNotice } from "../../shell/scope/scope-notice.js";
import { useScopeChange } from "./use-scope-change.js";

const HELP =
  "Suggest asks you to confirm each link Claude proposes. Flag links work and flags out-of-scope work on its own.";

export function MatchMode({ slug, mode }: { slug: string; mode: ScopeMatchMode }) {
  // The mode being saved, or null if no change is running and `mode` counts.
  const [wanted, setWanted] = useState<ScopeMatchMode | null>(null);
  const { isBusy, error, run } = useScopeChange(slug);
  const change = async (matchMode: ScopeMatchMode) => {
    // Shows the new choice at once, before the server has answered.
    setWanted(matchMode);
    await run(() => server.sow.setMatchMode.mutate({ slug, matchMode }));
    // Hands the display back to `mode`. If the change failed and `mode` is still the old one, the
    // pills return to it.
    setWanted(null);
  };
  return (
    <div className="flex flex-col gap-2">
      <div className="flex flex-wrap items-center gap-x-3 gap-y-1.5">
        <Pills
          label="Match mode"
          options={{ suggest: "Suggest", flag: "Flag" }}
          value={wanted ?? mode}
          onChange={(next) => void change(next)}
          disabled={isBusy}
        />
        <HelpTip text={HELP} />
        <span className="text-label text-faint">Keep Suggest until matching passes its evaluation.</span>
      </div>
      {error && (
        <ScopeNotice tone="blocked" role="alert">
          {error}
        </ScopeNotice>
      )}
    </div>
  );
}
