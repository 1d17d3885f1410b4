import type { BootedServer } from "../server/boot/boot-server.js";
import type { InstanceLock } from "./platform/instance-lock.js";
import type { Platform } from "./platform/types.js";

/** What the parts of the desktop application share while it runs. */
export interface Shell {
  platform: Platform;
  lock: Pick<InstanceLock, "release">;
  /**
   * Whether the application uses a running server ("join") or started its own ("boot"). Null before this is decided,
   * and after a sign-out.
   */
  serverMode: "join" | "boot" | null;
  /** Called when the user starts the application again, in addition to bringing its window to the front. */
  startedAgain(): void;
  /** In boot mode, the server of this process. */
  embeddedServer: Promise<BootedServer> | null;
  /** Whether the application is ending. Quitting again then does nothing, and a start that is still running stops. */
  isQuitting: boolean;
  /**
   * Whether the application closes its windows itself, for example to start over or to show an error. Closing the last
   * window then doesn't quit it.
   */
  isRestarting: boolean;
  stopUpdates(): void;
  /** A newer version that didn't start. Null once the user has been told. */
  failedUpdate: string | null;
  /** Resolves when this machine's credentials have been claimed, or when that has failed. */
  claiming: Promise<void>;
}

export function createShell(platform: Platform, lock: Shell["lock"]): Shell {
  return {
    platform,
    lock,
    serverMode: null,
    startedAgain: () => undefined,
    embeddedServer: null,
    isQuitting: false,
    isRestarting: false,
    stopUpdates: () => undefined,
    failedUpdate: null,
    claiming: Promise.resolve(),
  };
}
