/** Functions that one of our own pages may call as `window.<name>.<call>()`. None takes an argument. */
export interface Bridge {
  name: string;
  calls: Readonly<Record<string, () => Promise<unknown>>>;
}

export interface WindowOptions {
  width: number;
  height: number;
  bridge?: Bridge;
}

export interface DesktopWindow {
  /** Resolves when the page has loaded. From then on, the window stays on the address's origin. */
  load(url: string): Promise<void>;
  /** Also restores a minimized window. */
  bringToFront(): Promise<void>;
  /**
   * Closes the window like a click on its close button, so that the page can send its last requests. False if the user
   * was asked about unsaved text and stays. With `isUnasked`, the user isn't asked.
   */
  close(options?: { isUnasked?: boolean }): Promise<boolean>;
}

/** A question or a message for the user. */
export interface MessageBox {
  kind: "question" | "info" | "warning" | "error";
  title: string;
  message: string;
  detail?: string;
  buttons: readonly string[];
  /** The index of the button that Enter presses. */
  defaultButton: number;
  /** The index that is returned if the user closes the box. */
  dismissed: number;
  /**
   * Whether the box appears by itself while the user may be typing. It is then shown inside the window `over`, once the
   * user has stopped typing, and no button has the focus.
   */
  isUnasked?: boolean;
}

/** Actions that the platform provides itself. */
export type MenuRole =
  | "about"
  | "services"
  | "hide"
  | "hideOthers"
  | "unhide"
  | "quit"
  | "undo"
  | "redo"
  | "cut"
  | "copy"
  | "paste"
  | "selectAll"
  | "reload"
  | "minimize"
  | "close";

export type MenuItem =
  { type: "separator" } | { type: "role"; role: MenuRole } | { type: "item"; label: string; click(): void };

/** A standard menu of the platform, or one with our own items. */
export type AppMenu =
  | { role: "fileMenu" | "editMenu" | "viewMenu" | "windowMenu" }
  | { label: string; items: readonly MenuItem[] };

export interface AvailableUpdate {
  version: string;
  /** Downloads, checks and unpacks the update. Throws the reason if it is refused. */
  download(): Promise<void>;
}

/** Replaces an installed build with a newer one. */
export interface Updater {
  /**
   * Null if there is nothing newer than the running or downloaded version, or if the newer version has already failed
   * to start here.
   */
  check(): Promise<AvailableUpdate | null>;
  /** Ends this process and starts the new build. If that can't be installed, starts this one again. */
  quitAndInstall(): void;
}

export interface Platform {
  openWindow(options: WindowOptions): Promise<DesktopWindow>;
  /** Shows the application's windows, even minimized ones. Called when the user starts the application again. */
  bringToFront(): Promise<void>;
  /** Closes the application's windows, like `close` of each window. False if the user stays. */
  closeWindows(options?: { isUnasked?: boolean }): Promise<boolean>;
  hasWindows(): boolean;
  /** Returns the index of the pressed button. With `over`, the box is in front of that window. */
  showBox(box: MessageBox, over?: DesktopWindow | null): Promise<number>;
  /** Sets the menu that Alt opens in a window. Null removes it. */
  setMenu(menus: readonly AppMenu[] | null): void;
  /** Called when the last window has closed, for whatever reason. */
  onAllWindowsClosed(listener: () => void): void;
  /** Called when the user chooses "Quit" in the menu. */
  onQuit(listener: () => void): void;
  updater: Updater;
  /** Ends the process at once. With code 0, first installs a downloaded update. */
  exit(code: number): void;
}
