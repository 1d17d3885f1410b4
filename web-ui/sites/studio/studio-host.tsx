import type { ReactNode } from "react";
import { Button } from "../../kit/button.js";
import { longCall, type RpcOutputs, rpc } from "../../kit/rpc.js";
import { TextWithSettingsPaths } from "../../kit/text-with-settings-paths.js";
import { StudioScreen } from "./studio-screen.js";

export interface StudioHostProps {
  openDesignId: string | null;
  /** Called when the editor shows another design, so that the page's address can name it. */
  onDesignOpened: (designId: string) => void;
}

const START = "npm run studio";
const LOCAL_STUDIO = "http://127.0.0.1:8300";

/** After the user has started the studio, this screen notices it within this time. */
const CHECK_AGAIN_MS = 4_000;

/** Whether the user runs their own studio and it doesn't respond. */
const isSilent = (found: RpcOutputs["studio"]["editorBase"] | undefined): boolean =>
  found?.source === "override" && !found.reachable;

/** Shows the editor of the design studio in a frame. */
export function StudioHost(props: StudioHostProps) {
  // Polls while the user's own studio doesn't respond, because it may still be starting.
  const { data, error, refetch } = rpc.studio.editorBase.useQuery(undefined, {
    trpc: longCall,
    refetchInterval: ({ state }) => (isSilent(state.data) ? CHECK_AGAIN_MS : false),
  });
  if (!data) {
    if (!error) return <Notice>Finding the studio…</Notice>;
    return (
      <Notice>
        {error.message}
        <Button type="button" size="sm" className="mt-3" onClick={() => void refetch()}>
          Try again
        </Button>
      </Notice>
    );
  }
  const { base, source, bundled } = data;
  if (!base && bundled) {
    return (
      <Notice>
        The built-in studio is not running. The server's log says why. Restart Plenara to start it again.
      </Notice>
    );
  }
  if (!base) {
    return (
      <Notice>
        <TextWithSettingsPaths>
          {`No studio on this machine. This build carries no bundled studio, and no local studio is set. Either rebuild with the studio bundle, or run one from a Fennick checkout (${START}) and set the Fennick base URL in Settings → Connections → Fennick to ${LOCAL_STUDIO}.`}
        </TextWithSettingsPaths>
      </Notice>
    );
  }
  if (isSilent(data)) {
    return (
      <Notice>
        <TextWithSettingsPaths>
          {`The studio set in Settings → Connections → Fennick, ${base}, is not answering. Start it from a Fennick checkout (${START}), or clear the base URL there to use the studio built into this app.`}
        </TextWithSettingsPaths>
      </Notice>
    );
  }
  return <StudioScreen key={base} base={base} isOwn={source === "override"} {...props} />;
}

function Notice({ children }: { children: ReactNode }) {
  return (
    <div className="flex flex-1 items-center justify-center p-6">
      <div role="status" className="max-w-prose text-center text-muted wrap-anywhere">
        {children}
      </div>
    </div>
  );
}
