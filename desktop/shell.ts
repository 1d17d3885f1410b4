import type { BootedServer } from "../server/boot/boot-server.js";
import type { InstanceLock } from "./platform/instance-lock.js";
import type { Platform } from "./platform/types.js";

/** What the parts of the desktop application share while it runs. */
export interface Shell {
  platform: Platform;
  lock: Pick<InstanceLock, "release">;
  /** Null before the decision, and after a sign-out. */
  serverMode: "join" | "boot" | null;
  /** Somebody has started the application once more. Its window comes to the front anyway. */
  startedAgain(): void;
  /** In boot mode, the server of this process. */
  embeddedServer: Promise<BootedServer> | null;
  /** Its end has begun; a second wish for it does nothing, and a start under way stops. */
  isQuitting: boolean;
  /** One window closes and the next one opens, so that the last closed window is no wish to quit. */
  isRestarting: boolean;
  stopUpdates(): void;
  /** A newer version that did not start, until its user has been told. */
  failedUpdate: string | null;
  /** Settles when this machine's credentials are claimed, or can't be. */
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
